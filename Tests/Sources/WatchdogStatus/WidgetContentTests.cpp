/*
 * Checks how the facts of one check become widget content, and how that content is planned ahead
 * for times when nobody checks again. The fixture builds the facts, and at() renders them for a
 * later moment without changing them, so texts age as they would in a widget left alone. Further
 * tests cover the strip of days, the spoken summary, the written snapshot and the moments for
 * which the planner asks for an entry.
 */
#include "Sources/WatchdogStatus/WidgetContentBuilder.h"
#include "Sources/WatchdogStatus/WidgetPlanner.h"
#include "Tests/Sources/WatchdogStatus/StatusTest.h"

using namespace corvane;
using platform::Time;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using namespace WidgetContentBuilder;

namespace {

struct WidgetContentTest : StatusTest {
    // Facts as checked at now, with one disk and an idle Time Machine. Tests add only what they
    // are about.
    WidgetInputs inputs(const std::vector<double>& ages) const
    {
        WidgetInputs made;
        made.timeMachine.destinations = {disk("A", "studio NAS", ages)};
        made.timeMachine.schedule = TMSchedule{true, hour, false};
        made.timeMachine.status = TMStatus{};
        made.checkedAt = now;
        return made;
    }
    // Only the time of showing moves on. The time of the check stays, which is what makes content
    // grow old.
    WidgetContent at(const WidgetInputs& facts, double later = 0) const
    {
        return content(facts, now + later, calendar, locale);
    }
    static std::vector<std::string> lineIDs(const WidgetContent& content)
    {
        std::vector<std::string> ids;
        for (const WidgetLine& line : content.lines)
            ids.push_back(line.id);
        return ids;
    }
};

// Inside the fixture a plain `day` finds the inherited length of a day, so the tests call this
// function as ::day.
WidgetDay day(bool known, std::int64_t completed, std::int64_t unfinished = 0, std::int64_t stalls = 0)
{
    WidgetDay made;
    made.known = known;
    made.completed = completed;
    made.unfinished = unfinished;
    made.stalls = stalls;
    return made;
}

} // namespace

TEST_F(WidgetContentTest, SaysWhatThePopoverSaysAndCountsTheMinutesOn)
{
    const WidgetContent fine = at(inputs({35 * StatusTest::day, 1800}));
    EXPECT_EQ(fine.headline, "Backed up");
    // The placeholder character stands where the elapsed time goes. It is counted from the date in
    // `elapsed`, so the minutes move on without new content.
    EXPECT_EQ(fine.subtitle, (WidgetText{"Studio NAS · \uFFFC ago", "Studio NAS", "\uFFFC ago"}));
    EXPECT_EQ(fine.elapsed, (WidgetElapsed{now - 1800, "en_GB"}));
    EXPECT_EQ(plain(fine.footLine->text), "Next backup around 14:40");
    EXPECT_EQ(fine.checked, "Checked 14:10");
    EXPECT_THAT(
        fine.facts, ElementsAre(WidgetFact{"span", "Backups go back to", "3 Sept (35 days)", WidgetLink::health}));
    EXPECT_EQ(fine.link, WidgetLink::glance);

    // The backup is 25.5 hours old by then, which the headline rounds down. The time is no longer
    // counted on, and the link leads to the health view.
    const WidgetContent later = at(inputs({1800}), 25 * hour);
    EXPECT_EQ(later.headline, "No backup for 25 hours");
    EXPECT_TRUE(later.attention);
    EXPECT_EQ(later.elapsed, std::nullopt);
    EXPECT_EQ(plain(later.checked), "Checked yesterday 14:10");
    EXPECT_EQ(later.link, WidgetLink::health);
}

TEST_F(WidgetContentTest, LinesComeInTheOrderOfTheirWeight)
{
    WidgetInputs facts = inputs({1800});
    facts.pending = PendingSummary{now - 1800, {2, 0}};
    facts.pendingConfirmedAt = now;
    facts.riskCount = 3;
    facts.riskCountedAt = now;
    facts.pipeline.emplace();
    facts.pipeline->index.lastError = "x";
    facts.pipeline->index.listReplaced = true;
    EXPECT_THAT(lineIDs(at(facts)), ElementsAre("pending", "risk", "tracking"));
    EXPECT_EQ(at(facts).footLine->id, "next");
    // The pending count was confirmed 1801 seconds earlier and has run out, while the risk count
    // still holds.
    EXPECT_THAT(lineIDs(at(facts, 1801)), ElementsAre("risk", "tracking"));
    // A problem with the store itself puts the tracking line first and also takes the foot line
    // from the next backup.
    facts.storeProblem = TrackingStatus::StoreProblem{"x", now, true};
    EXPECT_THAT(lineIDs(at(facts)), ElementsAre("tracking", "pending", "risk"));
    EXPECT_EQ(at(facts).footLine, at(facts).lines.front());
}

TEST_F(WidgetContentTest, WithoutBackupsOrAccessThereIsLessToShow)
{
    WidgetInputs none = inputs({});
    // An attempt without any backup still counts as a first backup under way, and its time is the
    // fact shown.
    none.timeMachine.destinations->front().attemptDates = {now - hour};
    EXPECT_TRUE(at(none).firstBackup);
    EXPECT_EQ(plain(at(none).facts.at(0).value), "today 13:10");
    EXPECT_THAT(at(none).strip->days, Each(Field(&WidgetDay::known, true)));

    // Without access nothing is known of the days, so a note replaces the strip. It must not pass
    // for a Mac that has never been backed up.
    WidgetInputs denied;
    denied.timeMachine.errors = {"Preferences: permission denied"};
    EXPECT_EQ(at(denied).strip, std::nullopt);
    EXPECT_EQ(at(denied).stripNote, "Needs Full Disk Access");
    EXPECT_FALSE(at(denied).firstBackup);
}

TEST_F(WidgetContentTest, OfSeveralDisksTheReportsOwnIsShown)
{
    WidgetInputs facts = inputs({1800});
    facts.timeMachine.destinations->push_back(disk("B", "Attic", {StatusTest::day}));
    EXPECT_EQ(at(facts).subtitle->name, "Studio NAS");
}

TEST_F(WidgetContentTest, SubtitlesSetTheNameApartOrShortenIt)
{
    // Both names fit the start of the text, and the longer one has to win, or part of the name
    // would land in the detail.
    EXPECT_EQ(subtitleText("Studio · NAS · now", {"Studio", "Studio · NAS"}),
        (WidgetText{"Studio · NAS · now", "Studio · NAS", "now"}));
    const std::string name = "ÄBCDEFGHIJKLMNOPQRSTUVWXYZ1234"; // 30 characters
    // A name in the middle of a sentence is not set apart, only shortened: 12 characters, the
    // ellipsis and the last 11 make 24.
    EXPECT_EQ(subtitleText("Connect " + name + " to back up", {name}),
        (WidgetText{"Connect ÄBCDEFGHIJKL…TUVWXYZ1234 to back up", {}, {}}));
    // The first letter takes two bytes in UTF-8, so 25 bytes are 24 characters. The name stays
    // whole because characters are counted, not bytes.
    const std::string shorter = name.substr(0, 25); // 24 characters
    EXPECT_EQ(subtitleText("Connect " + shorter, {shorter}).full, "Connect " + shorter);
}

TEST_F(WidgetContentTest, StripTellsTodayFromTheDaysBefore)
{
    WidgetInputs facts = inputs({1800});
    facts.timeMachine.status = copying("A");
    WidgetStrip strip = *at(facts).strip;
    // The last of the fourteen days is today, and only today can be running.
    ASSERT_THAT(strip.days, SizeIs(14));
    EXPECT_EQ(strip.months, "Sept · Oct");
    EXPECT_EQ(strip.days[12].weekday, "Wed");
    EXPECT_EQ(strip.days[13].weekday, "Today");
    EXPECT_TRUE(strip.days[13].running);
    EXPECT_FALSE(strip.days[12].running);

    facts.stall = BackupStall{now - 3 * hour, "Copying", "A", 3 * hour};
    EXPECT_EQ(at(facts).strip->days[13].stalls, 1);
    // The stall is now both in the log and in the current facts, and must still count once.
    facts.log.record(facts.timeMachine.destinations, facts.timeMachine.status, facts.stall, now, calendar);
    EXPECT_EQ(at(facts).strip->days[13].stalls, 1);
}

TEST_F(WidgetContentTest, ScreenReadersHearWhatIsKnownOfTheDays)
{
    const std::vector<WidgetDay> known(7, ::day(true, 0));
    // The number of days in the sentence comes from the second argument, not from the length of
    // the list. A day not watched on which something was seen differs from a day not known at all.
    // Backups found on unwatched days are a lower bound, hence “at least”.
    std::vector<WidgetDay> week = known;
    week[2] = ::day(true, 10, 1);
    EXPECT_EQ(stripAccessibility(week, 7), "Last 7 days: 10 backups, 1 didn’t finish");
    EXPECT_EQ(stripAccessibility({::day(true, 5), ::day(false, 2), ::day(false, 0, 0, 1), ::day(false, 0)}, 14),
        "Last 14 days: 5 backups, at least 2 backups on 2 days not watched, 1 stalled, 1 day not known");
    EXPECT_EQ(stripAccessibility({::day(false, 0, 0, 1)}, 7), "Last 7 days: 1 day not watched, 1 stalled");
    EXPECT_EQ(stripAccessibility({::day(false, 0)}, 7), "Last 7 days: 0 backups, 1 day not known");
}

TEST_F(WidgetContentTest, SnapshotHoldsEveryMomentAtWhichSomethingChanges)
{
    const WidgetSnapshot written = snapshot(inputs({600}), {5000, "boot"}, calendar, locale);
    EXPECT_EQ(written.writtenAt, now);
    EXPECT_EQ(written.clock, (WidgetClock{5000, "boot"}));
    EXPECT_EQ(written.entries.front().date, now);
    const Time latest = now - 600;
    // The status changes when the next backup is due, an hour after the latest, and when that
    // backup is a day old. Each needs an entry of its own.
    EXPECT_THAT(written.entries, Contains(Field(&WidgetSnapshot::Entry::date, latest + hour)));
    EXPECT_THAT(written.entries, Contains(Field(&WidgetSnapshot::Entry::date, latest + 24 * hour)));
    // Entries leave the strip out, as it changes only with the day and is kept once per day.
    // contentAt() puts it back in, as checked below.
    for (const WidgetSnapshot::Entry& entry : written.entries)
        EXPECT_EQ(entry.content.strip, std::nullopt);
    EXPECT_THAT(written.strips, SizeIs(2)) << "today's, and tomorrow's from midnight on";
    EXPECT_THAT(written.staleEntries, SizeIs(4)) << "a time, yesterday, a weekday, a date";
    EXPECT_EQ(plain(written.staleEntries[1].content.headline), "Not checked since yesterday 14:10");
    EXPECT_EQ(written.contentAt(now + 60)->strip, at(inputs({600})).strip);
    EXPECT_EQ(WidgetSnapshot::fromJSON(written.toJSON()), written);
}

TEST_F(WidgetContentTest, ABackupThatRunsWellIsTakenToEnd)
{
    WidgetInputs facts = inputs({600});
    facts.timeMachine.status = copying("A");
    const auto headlineAt = [&](double later) {
        return snapshot(facts, {}, calendar, locale).contentAt(now + later)->headline;
    };
    // A running backup is assumed to have ended 300 seconds after the check, since nobody may be
    // there to say so. A stalled one is not, and keeps its headline.
    EXPECT_EQ(headlineAt(299), "Backing up now");
    EXPECT_EQ(headlineAt(300), "Backed up");
    facts.stall = BackupStall{now - 3 * hour, "Copying", "A", 3 * hour};
    EXPECT_EQ(headlineAt(300), "Backup stalled");
}

TEST_F(WidgetContentTest, MomentsOfAnOldBackupAreItsDays)
{
    const auto times = [&](const WidgetPlanner::Facts& facts) {
        return WidgetPlanner::times(now, facts, {}, calendar);
    };
    const Time midnight = calendar.startOfDay(now + StatusTest::day);
    // The backup turns five days old in 60 seconds and six a day after that; midnight changes the
    // day names. Hours no longer matter at that age.
    EXPECT_THAT(times({.latestBackup = now - 5 * StatusTest::day + 60}),
        ElementsAre(now, now + 60, midnight, now + StatusTest::day + 60));
    // A date absurdly far back must neither add moments nor keep the planner counting days.
    EXPECT_THAT(times({.latestBackup = Time{-1e300}}), ElementsAre(now, midnight));
    // The pending count lapses just after 1800 seconds, so its moment is 1801. The attempt, an
    // hour old now, gets moments at the ages of 6 and 24 hours.
    EXPECT_THAT(times({.firstAttempt = now - hour, .pendingConfirmedAt = now, .switchAt = now + 300}),
        ElementsAre(now, now + 300, now + 1801, now + 5 * hour, midnight, now + 23 * hour));
}
