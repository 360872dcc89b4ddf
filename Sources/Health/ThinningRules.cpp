/*
 * Turns the backups into sorted whole-second keys and gives each a fate at the same index, once,
 * in the constructor. KeptBackups marks what any of its ways of counting weeks could spare; only
 * an unmarked, settled backup can get a date of thinning. The lookups then read these two parallel
 * vectors: a loss is forecast from the fates of the backups that hold a copy and, where one of
 * them is kept, from the pace at which the oldest backups go.
 */
#include "Sources/Health/ThinningRules.h"

#include <algorithm>
#include <set>

namespace corvane {

using platform::Calendar;
using platform::Time;

namespace {

using platform::durations::day;
using platform::durations::week;
constexpr double settlePeriod = 2 * day;
constexpr double runGap = day / 2;

using Keys = std::vector<std::int64_t>;
using Fate = ThinningRules::Fate;

Time timeOf(std::int64_t key) { return {static_cast<double>(key)}; }

/// Which backups thinning may keep: those that any one of its rules spares.
class KeptBackups {
public:
    KeptBackups(const Keys& keys, Time settled, const Calendar& calendar)
        : keys_(keys), settled_(settled), isKept_(keys.size())
    {
        // Needs at least one key; the ThinningRules constructor returns before this when there is
        // none.
        isKept_.front() = true;
        keepWeeklyChain();
        keepNewestOfWindows();
        keepFirstOfWeeks(calendar);
        // Runs last, because it spreads the marks that the other rules have set.
        keepWholeRuns();
    }

    bool operator[](std::size_t index) const { return isKept_[index]; }

private:
    /// Each one that is a week or more after the last of the chain.
    void keepWeeklyChain()
    {
        Time last = timeOf(keys_.front());
        for (std::size_t index = 0; index < keys_.size(); ++index) {
            // The week restarts at each marked backup: of days 0, 5, 8, 14 and 15, this marks 8
            // and 15.
            if (timeOf(keys_[index]) >= last + week) {
                isKept_[index] = true;
                last = timeOf(keys_[index]);
            }
        }
    }

    /// The newest one within a week after the last that was kept. While that week has not settled, any may be it.
    void keepNewestOfWindows()
    {
        std::size_t last = 0;
        while (true) {
            const Time end = timeOf(keys_[last]) + week;
            const auto behind =
                std::partition_point(keys_.begin(), keys_.end(), [&](std::int64_t key) { return timeOf(key) < end; });
            const auto behindIndex = static_cast<std::size_t>(behind - keys_.begin());
            if (end > settled_) {
                for (std::size_t index = last + 1; index < behindIndex; ++index)
                    isKept_[index] = true;
                return;
            }
            // The newest backup inside the window is at behindIndex - 1. In a window with nothing
            // after last, that is last itself, so last + 1 steps over the gap and keeps the loop
            // advancing. Days 0, 3, 6 and 16 mark 6, then 16.
            last = std::max(last + 1, behindIndex - 1);
            if (last == keys_.size())
                return;
            isKept_[last] = true;
        }
    }

    void keepFirstOfWeeks(const Calendar& calendar)
    {
        std::set<Calendar::Week> weeks;
        for (std::size_t index = 0; index < keys_.size(); ++index) {
            // The insertion succeeds only for a week not seen yet, and the keys ascend, so the
            // earliest backup of the week is marked.
            if (weeks.insert(calendar.isoWeek(timeOf(keys_[index]))).second)
                isKept_[index] = true;
        }
    }

    /// Backups in close succession go or stay together.
    void keepWholeRuns()
    {
        std::size_t start = 0;
        while (start < keys_.size() && timeOf(keys_[start]) <= settled_) {
            std::size_t end = start + 1;
            // Only the gap to the neighbour counts, so a run can last longer than 12 hours: hours
            // 0, 11 and 22 are one run, and hour 34 starts the next.
            while (end < keys_.size() && timeOf(keys_[end]) <= settled_ &&
                   timeOf(keys_[end]) - timeOf(keys_[end - 1]) < runGap)
                ++end;
            const auto first = isKept_.begin() + static_cast<std::ptrdiff_t>(start);
            const auto last = isKept_.begin() + static_cast<std::ptrdiff_t>(end);
            if (std::find(first, last, true) != last)
                std::fill(first, last, true);
            start = end;
        }
    }

    // A reference: the vector must stay alive, sorted and unchanged while this object is in use.
    const Keys& keys_;
    Time settled_; // backups up to here are
    std::vector<bool> isKept_;
};

/// Whether backups that came well after the mark left this one in place.
bool hasOutlived(Time mark, const Keys& keys)
{
    const auto later =
        std::partition_point(keys.begin(), keys.end(), [&](std::int64_t key) { return timeOf(key) <= mark; });
    // One later backup is not enough, nor are several that all came within a day of the mark.
    return keys.end() - later >= 2 && timeOf(keys.back()) - mark > day;
}

} // namespace

ThinningRules::ThinningRules(const std::vector<Time>& backups, Time now, const Calendar& calendar)
{
    for (const Time backup : backups)
        keys_.push_back(backup.floorSeconds());
    std::sort(keys_.begin(), keys_.end());
    // Dates within the same second become one key, so each key has a single index in fates_.
    keys_.erase(std::unique(keys_.begin(), keys_.end()), keys_.end());
    if (keys_.empty())
        return;

    const Time settled = now - settlePeriod;
    const KeptBackups isKept(keys_, settled, calendar);
    for (std::size_t index = 0; index < keys_.size(); ++index) {
        const Time date = timeOf(keys_[index]);
        const Time mark = monthMark(date, calendar);
        // The order of the cases matters: a recent backup is unsettled even if it is marked, which
        // leaves mayStay to older marked ones whose month has not passed. The mark of a thinned
        // one can already lie in the past.
        if (index == 0 || (isKept[index] && mark <= now))
            fates_.push_back({Fate::Kind::kept, {}});
        else if (date > settled)
            fates_.push_back({Fate::Kind::unsettled, {}});
        else if (isKept[index])
            fates_.push_back({Fate::Kind::mayStay, {}});
        else if (hasOutlived(mark, keys_))
            fates_.push_back({Fate::Kind::kept, {}});
        else
            fates_.push_back({Fate::Kind::thinned, mark});
    }
}

std::optional<Fate> ThinningRules::fate(std::int64_t key) const
{
    const auto found = std::lower_bound(keys_.begin(), keys_.end(), key);
    if (found == keys_.end() || *found != key)
        return std::nullopt;
    return fates_[static_cast<std::size_t>(found - keys_.begin())];
}

std::optional<ThinningRules::Loss> ThinningRules::loss(
    const Keys& heldBy, const std::optional<OldestDeletions>& deletions) const
{
    std::optional<Time> lastThinned;
    std::optional<std::int64_t> newestKept;
    for (const std::int64_t key : heldBy) {
        const std::optional<Fate> fate = this->fate(key);
        if (!fate)
            continue;
        switch (fate->kind) {
        // One holder with an open fate could still save the copy, so it ends the whole forecast.
        case Fate::Kind::unsettled:
        case Fate::Kind::mayStay: return std::nullopt;
        // An empty optional compares less than any value, so the first date replaces it. The copy
        // lasts until the latest of these dates.
        case Fate::Kind::thinned: lastThinned = std::max(lastThinned, std::optional(fate->at)); break;
        case Fate::Kind::kept: newestKept = std::max(newestKept, std::optional(key)); break;
        }
    }
    if (!newestKept)
        return lastThinned ? std::optional(Loss{Loss::Kind::byRule, *lastThinned}) : std::nullopt;
    if (!deletions)
        return std::nullopt;
    const double ahead = timeOf(*newestKept) - timeOf(keys_.front()); // the backups that go before it
    // If the newest kept backup is 10 days after the oldest, a pace of 2 gets there in 5 days and
    // counts as a loss; a pace of 1 takes 10 days and doesn't.
    return ahead / deletions->pace <= week ? std::optional(Loss{Loss::Kind::oldestDeleted, {}}) : std::nullopt;
}

Time ThinningRules::monthMark(Time date, const Calendar& calendar)
{
    return calendar.adding(1, Calendar::Unit::month, date).value_or(date + 30 * day);
}

} // namespace corvane
