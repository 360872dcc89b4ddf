/*
 * Checks what is foreseen for a backup (thinned at some time, unsettled, kept or perhaps staying)
 * and how a copy held by several backups is lost. The first test lets a simulated machine run on
 * and compares the forecast with what happens; the others take fixed dates and probe the limits,
 * often to the second. Backups are asked for by key, which is their date in whole seconds.
 */
#include "Sources/Health/ThinningRules.h"

#include "Platform/Machine/Thinning.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

using namespace corvane;
using platform::Calendar;
using platform::Time;
using Fate = ThinningRules::Fate;
using Loss = ThinningRules::Loss;
using Kind = Fate::Kind;

namespace {

using platform::durations::day;
using platform::durations::hour;
using platform::durations::week;

const Calendar utc("UTC");

Time at(int month, int dayOfMonth, int hourOfDay = 12) { return *utc.date({2024, month, dayOfMonth, hourOfDay, 0, 0}); }

/// The fate of the backups, each by one letter: thinned, unsettled, kept, or maybe.
std::string fates(const std::vector<Time>& backups, Time now)
{
    const ThinningRules rules(backups, now, utc);
    std::string letters;
    // The letters follow the numeric order of Fate::Kind, so a kind added in between would shift
    // them. Keys run from the oldest on, whatever the order of the dates given.
    for (const std::int64_t key : rules.keys())
        letters += "tukm"[static_cast<int>(rules.fate(key)->kind)];
    return letters;
}

TEST(ThinningRules, ForeseeWhatTheMachineDoes)
{
    // Backups every six hours, thinned once a day: what is foreseen after a hundred days must come true in the next
    // forty.
    const Time start = at(1, 1, 3);
    const Time asked = start + 100 * day;
    const Time end = asked + 40 * day;
    std::vector<Time> backups;
    std::optional<ThinningRules> rules;
    std::map<std::int64_t, Time> thinnedAt;
    for (Time now = start; now < end; now = now + day / 4) {
        backups.push_back(now);
        for (const Time backup : platform::timemachine::thinnedBackups(backups, now)) {
            thinnedAt[backup.floorSeconds()] = now;
            backups.erase(std::find(backups.begin(), backups.end(), backup));
        }
        // `asked` is exactly 400 steps of a quarter day after `start`, so the loop meets it;
        // otherwise `rules` would stay empty and could not be used below.
        if (now == asked)
            rules.emplace(backups, now, Calendar::current());
    }

    std::map<Kind, int> counts;
    for (const std::int64_t key : rules->keys()) {
        const Fate fate = *rules->fate(key);
        ++counts[fate.kind];
        const auto thinned = thinnedAt.find(key);
        if (fate.kind == Kind::kept) {
            EXPECT_EQ(thinned, thinnedAt.end()) << key;
        } else if (fate.kind == Kind::thinned) {
            ASSERT_NE(thinned, thinnedAt.end()) << key;
            EXPECT_GE(thinned->second, fate.at);
            // Thinning comes once a day, so a backup may outlive its time by up to a day.
            EXPECT_LE(thinned->second, fate.at + day);
        }
    }
    // Without these minimums, rules that call everything unsettled would pass.
    EXPECT_GE(counts[Kind::kept], 9) << "one a week";
    EXPECT_GE(counts[Kind::thinned], 15) << "most of the last month";
    EXPECT_GE(counts[Kind::mayStay], 4);
    EXPECT_GE(counts[Kind::unsettled], 4);
}

TEST(ThinningRules, KnowTheirLimits)
{
    const Time oldest = at(1, 1); // a Monday
    const Time now = at(6, 1);
    EXPECT_EQ(fates({}, now), "");
    EXPECT_EQ(fates({now}, now), "k") << "the oldest stays, however young";
    EXPECT_EQ(fates({now - day, now - day + 0.5, now - 3 * day}, now), "ku") << "the same second is the same backup";

    const Time settled = now - 2 * day;
    // Exactly two days old is settled; one second younger is not.
    EXPECT_EQ(fates({oldest, settled, settled + 1}, now), "kmu");
    // Tuesday and Wednesday after the oldest: the last of its seven days stays, and so do close neighbours of it.
    EXPECT_EQ(fates({oldest, oldest + day, oldest + 2 * day, oldest + 30 * day}, now), "ktkk");
    // Exactly twelve hours from the backup that stays is not close enough to stay with it. The
    // next line is one second closer and keeps both.
    EXPECT_EQ(fates({oldest, oldest + 2 * day - hour * 12, oldest + 2 * day, oldest + 30 * day}, now), "ktkk");
    EXPECT_EQ(fates({oldest, oldest + 2 * day - hour * 12 + 1, oldest + 2 * day, oldest + 30 * day}, now), "kkkk");

    // Due on 2 February; what two later backups, the last a day after, left in place is not going any more.
    const std::vector<Time> backups{oldest, oldest + day, oldest + 2 * day};
    const Time mark = oldest + day + 31 * day;
    const auto withLater = [&](std::vector<Time> later) {
        later.insert(later.end(), backups.begin(), backups.end());
        return *ThinningRules(later, now, utc).fate(backups[1].floorSeconds());
    };
    // A single later backup is not enough, and neither are two when the last is exactly a day
    // after the mark. One second more and the backup is kept.
    EXPECT_EQ(withLater({mark + day + 1}), (Fate{Kind::thinned, mark}));
    EXPECT_EQ(withLater({mark + 1, mark + day}), (Fate{Kind::thinned, mark}));
    EXPECT_EQ(withLater({mark + 1, mark + day + 1}), (Fate{Kind::kept, {}}));

    // February has no 31st, so its last day is taken.
    EXPECT_EQ(ThinningRules::monthMark(at(1, 31), utc), at(2, 29));
    EXPECT_EQ(ThinningRules::monthMark({1e15}, utc), Time{1e15 + 30 * day}) << "no calendar goes that far";
    const Time february = at(2, 5);
    EXPECT_EQ(fates({oldest, at(1, 8)}, at(2, 8)), "kk") << "its month is just over";
    EXPECT_EQ(fates({oldest, at(1, 8)}, at(2, 8) - 1), "km");
    // A key that belongs to no backup has no fate.
    EXPECT_EQ(ThinningRules({oldest}, february, utc).fate(5), std::nullopt);
}

TEST(ThinningRules, ForeseeHowACopyIsLost)
{
    const Time now = at(3, 1);
    const std::vector<Time> backups{at(1, 1), at(1, 8), at(2, 5), at(2, 6), at(2, 7), at(2, 8), at(2, 11), now - hour};
    ASSERT_EQ(fates(backups, now), "kkmtttmu");
    const ThinningRules rules(backups, now, utc);
    const auto loss = [&](const std::vector<int>& held, const std::optional<OldestDeletions>& deletions = {}) {
        // `held` gives positions in `backups`. The key 5 is always there too and must not change
        // an answer.
        std::vector<std::int64_t> keys{5}; // no backup at all
        for (const int index : held)
            keys.push_back(backups[static_cast<std::size_t>(index)].floorSeconds());
        return rules.loss(keys, deletions);
    };
    EXPECT_EQ(loss({}), std::nullopt);
    // Both are going to be thinned, and the copy is lost with the later one, a month after 7
    // February. The order of the keys doesn't matter.
    EXPECT_EQ(loss({4, 3}), (Loss{Loss::Kind::byRule, at(3, 7)}));
    EXPECT_EQ(loss({3, 7}), std::nullopt) << "too early to tell";
    EXPECT_EQ(loss({2, 3}), std::nullopt);
    EXPECT_EQ(loss({1, 3}), std::nullopt) << "nobody deletes it";

    // The second backup is a week younger than the oldest: deletions of a week per week reach it,
    // 0.99 do not. The oldest itself is lost even at the slower pace. Position 3 is thinned
    // anyway, so it doesn't save the copy.
    const OldestDeletions aWeekPerWeek{1, 2};
    const OldestDeletions slower{0.99, 2};
    EXPECT_EQ(loss({0, 1, 3}, aWeekPerWeek), (Loss{Loss::Kind::oldestDeleted, {}}));
    EXPECT_EQ(loss({1}, slower), std::nullopt);
    EXPECT_EQ(loss({0}, slower), (Loss{Loss::Kind::oldestDeleted, {}}));
    EXPECT_EQ(week, at(1, 8) - at(1, 1));
}

} // namespace
