/*
 * Keeps a rolling log of backups, attempts and stalls, along with the spans of time for which the
 * listed attempts are taken to be complete. `record` first works out how far back the lists reach,
 * since both the covered span and the choice of attempts depend on it. It then merges the dates,
 * notes a stall and prunes. Pruning comes last, so that the final comparison with the earlier log
 * sees what is really kept.
 */
#include "Sources/Health/BackupLog.h"

#include "Sources/Health/BackupLogTimes.h"

#include <algorithm>

namespace corvane {

using platform::Calendar;
using platform::Time;

namespace {

using platform::durations::day;
// Today is one of them, hence the offset of -13 days in `prune`.
constexpr int keptDays = 14;
/// Time Machine lists no more attempts than these: earlier ones may have dropped out.
constexpr std::size_t fullAttemptList = 10;

/// From when on the attempts that Time Machine lists are all that there were.
Time knownSince(const std::vector<TMDestination>& destinations, Time now)
{
    // Starts a day back. A full list moves this forward to its oldest attempt: with ten attempts,
    // the first of them five hours ago, the log is sure of five hours. Over several destinations
    // the latest start wins, because they share the covered spans.
    Time since = now - day;
    for (const TMDestination& destination : destinations) {
        const std::vector<Time>& attempts = destination.attemptDates;
        if (attempts.size() >= fullAttemptList)
            since = std::max(since, *std::min_element(attempts.begin(), attempts.end()));
    }
    // An attempt dated after `now` must not put the start of a span behind its end.
    return std::min(since, now);
}

void cover(std::vector<BackupLog::Span>& covered, Time since, Time now)
{
    // With a last span up to 10:00, a check at 12:00 that knows all since 9:00 extends it to
    // 12:00. One that knows all since 11:00 adds a span, and the hour between stays uncovered. The
    // maximum keeps a span from shrinking if the clock was set back.
    if (!covered.empty() && covered.back().to >= since)
        covered.back().to = std::max(covered.back().to, now);
    else if (covered.empty() || now > covered.back().to)
        covered.push_back({since, now});
}

void prune(BackupLog& log, Time now, const Calendar& calendar)
{
    const Time keepFrom = backuplog::startOfDay(now, 1 - keptDays, calendar);
    const auto isOld = [&](Time time) { return time < keepFrom; };
    for (auto& [id, destination] : log.destinations) {
        std::erase_if(destination.backups, isOld);
        std::erase_if(destination.attempts, isOld);
    }
    // Must follow the erasing above, which may empty an entry. It also removes the blank entries
    // that `record` creates for destinations without dates, which would otherwise count as a
    // change.
    std::erase_if(log.destinations, [](const auto& entry) { return entry.second == BackupLog::Destination(); });
    std::erase_if(log.stalls, [&](const BackupLog::Stall& stall) { return isOld(stall.seen); });
    std::erase_if(log.covered, [&](const BackupLog::Span& span) { return isOld(span.to); });
    // Spans are in order and don't overlap, so just the first one left can begin before
    // `keepFrom`.
    if (!log.covered.empty())
        log.covered.front().from = std::max(log.covered.front().from, keepFrom);
}

} // namespace

bool BackupLog::record(const std::optional<std::vector<TMDestination>>& checked, const std::optional<TMStatus>& status,
    const std::optional<BackupStall>& stall, Time now, const Calendar& calendar)
{
    if (!checked)
        return false;
    const BackupLog before = *this;
    const Time since = knownSince(*checked, now);
    cover(covered, since, now);
    for (const TMDestination& destination : *checked) {
        std::vector<Time> attempts = destination.attemptDates;
        // Keeps to the span just covered, so that the log holds no attempts from a time whose list
        // may have gaps. Backups are merged unfiltered.
        std::erase_if(attempts, [&](Time attempt) { return attempt < since || attempt > now; });
        Destination& entry = destinations[destination.id];
        entry.backups = backuplog::merged(std::move(entry.backups), destination.backupDates);
        entry.attempts = backuplog::merged(std::move(entry.attempts), attempts);
    }
    if (stall && status && status->running) {
        // The key stays the same while a stall lasts, so repeated checks add one entry, with the
        // time it was first seen.
        const StallKey key = stallDestination(*stall, *checked, status);
        if (!hasStall(key))
            stalls.push_back({key, now});
    }
    prune(*this, now, calendar);
    // The covered span ends at `now`, so a check later than the last one is a change even without
    // new dates.
    return *this != before;
}

BackupLog::StallKey BackupLog::stallDestination(
    const BackupStall& stall, const std::vector<TMDestination>& destinations, const std::optional<TMStatus>& status)
{
    const std::optional<std::string> id = stall.destinationID || !status ? stall.destinationID : status->destinationID;
    const auto stalled = std::find_if(destinations.begin(), destinations.end(),
        [&](const TMDestination& destination) { return destination.id == id; });
    // The last completed backup marks the stall: once another completes, a new stall gets a new
    // key. If the ID is missing or matches nothing, a single destination must be the one meant;
    // failing that, the stall's own start serves.
    std::optional<Time> after = stalled == destinations.end() ? std::nullopt : stalled->latestBackupDate();
    if (!after && destinations.size() == 1)
        after = destinations.front().latestBackupDate();
    return {id, after.value_or(stall.since)};
}

bool BackupLog::hasStall(const StallKey& key) const
{
    return std::any_of(stalls.begin(), stalls.end(), [&](const Stall& stall) {
        // Dates that give the same count of milliseconds are one stall, so tinier differences
        // don't add a second entry.
        return stall.key.destinationID == key.destinationID &&
               backuplog::milliseconds(stall.key.after) == backuplog::milliseconds(key.after);
    });
}

} // namespace corvane
