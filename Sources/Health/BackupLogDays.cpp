/*
 * Turns the log into one summary per calendar day, oldest first. Attempts that led to no backup
 * are gathered once across the destinations; each day then counts the backups, attempts and stalls
 * that fall within it. The covered spans decide what a missing backup proves, for a whole day or
 * for a single attempt.
 */
#include "Sources/Health/BackupLog.h"
#include "Sources/Health/BackupLogTimes.h"

#include <algorithm>

namespace corvane {

using platform::Time;

namespace {

struct Attempt {
    Time date;
    bool wasWatched = false; // until the next one: had it finished, the log would know
};

// A single span must contain the whole range; two spans that meet inside it do not add up.
bool isCovered(const std::vector<BackupLog::Span>& covered, Time from, Time to)
{
    return std::any_of(covered.begin(), covered.end(),
        [&](const BackupLog::Span& span) { return span.from <= from && span.to >= to; });
}

/// Those of one destination after which no backup was completed before the next attempt.
void addUnfinished(std::vector<Attempt>& unfinished, const BackupLog::Destination& destination, bool lastMayBeRunning,
    const std::vector<BackupLog::Span>& covered, Time coveredEnd)
{
    const std::vector<Time>& attempts = destination.attempts;
    for (std::size_t index = 0; index < attempts.size(); ++index) {
        const bool isLast = index + 1 == attempts.size();
        if (isLast && lastMayBeRunning)
            continue;
        // Both lists must be ascending. With attempts at 10:00, 11:00 and 12:00 and one backup at
        // 11:20, only the 11:00 attempt finished.
        const auto backup = std::lower_bound(destination.backups.begin(), destination.backups.end(), attempts[index]);
        if (backup != destination.backups.end() && (isLast || *backup < attempts[index + 1]))
            continue;
        const Time end = isLast ? coveredEnd : attempts[index + 1];
        unfinished.push_back({attempts[index], isCovered(covered, attempts[index], end)});
    }
}

} // namespace

BackupLog::Day::Kind BackupLog::Day::kind() const
{
    if (known)
        return Kind::watched;
    return completed > 0 || unfinished > 0 || stalls > 0 ? Kind::keptOnly : Kind::notKnown;
}

std::vector<BackupLog::Day> BackupLog::days(Time now, int count, const platform::Calendar& calendar, bool neverBackedUp,
    const std::function<bool(const std::string&)>& mayBeRunning) const
{
    const Time coveredEnd = covered.empty() ? Time::distantPast() : covered.back().to;
    std::vector<Attempt> attempts;
    for (const auto& [id, destination] : destinations)
        addUnfinished(attempts, destination, mayBeRunning(id), covered, coveredEnd);

    std::vector<Day> days;
    for (int offset = 1 - count; offset <= 0; ++offset) {
        const Time start = backuplog::startOfDay(now, offset, calendar);
        // Taken from the calendar rather than by adding 24 hours, so days of 23 or 25 hours leave
        // no gap or overlap.
        const Time end = backuplog::startOfDay(now, offset + 1, calendar);
        const auto isThen = [&](Time time) { return time >= start && time < end; };
        Day day{.start = start, .known = isCovered(covered, start, std::min(coveredEnd, end))};
        for (const auto& [id, destination] : destinations)
            day.completed += std::count_if(destination.backups.begin(), destination.backups.end(), isThen);
        // On a day not watched throughout, a missing backup proves little, so the attempt needs
        // its own watched stretch, or no backup may exist at all.
        day.unfinished = std::count_if(attempts.begin(), attempts.end(), [&](const Attempt& attempt) {
            return isThen(attempt.date) && (day.known || neverBackedUp || attempt.wasWatched);
        });
        // A stall counts once, on the day it was first seen, however long it lasts.
        day.stalls =
            std::count_if(stalls.begin(), stalls.end(), [&](const Stall& stall) { return isThen(stall.seen); });
        days.push_back(day);
    }
    return days;
}

} // namespace corvane
