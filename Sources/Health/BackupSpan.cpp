/*
 * Summarizes how far back a destination's backups reach and detects when the oldest one changes.
 * `detect` compares the current destinations with what was known and leaves the known state as it
 * is, so updating it is up to the caller. Destinations without backups yield no span, no known
 * state and no move.
 */
#include "Sources/Health/BackupSpan.h"

#include "Platform/Language/Calendar.h"
#include "Sources/Backups/TMDestination.h"

#include <algorithm>

namespace corvane {

using platform::Time;

namespace {

/// The oldest backups, ascending.
std::vector<Time> sample(std::vector<Time> dates)
{
    std::sort(dates.begin(), dates.end());
    // Sorting first makes the cut keep the oldest ones: 43 dates shrink to 10. The minimum keeps a
    // shorter list from being padded with default times.
    dates.resize(std::min(dates.size(), BackupSpan::sampleSize));
    return dates;
}

} // namespace

std::optional<BackupSpan> BackupSpan::of(const TMDestination& destination)
{
    const std::vector<Time>& dates = destination.backupDates;
    if (dates.empty())
        return std::nullopt;
    const auto [oldest, newest] = std::minmax_element(dates.begin(), dates.end());
    return BackupSpan{destination.id, *oldest, *newest, static_cast<std::int64_t>(dates.size())};
}

std::optional<BackupSpan::Known> BackupSpan::Known::of(const TMDestination& destination, Time seenAt)
{
    const std::optional<BackupSpan> span = BackupSpan::of(destination);
    if (!span)
        return std::nullopt;
    return Known(span->oldest, seenAt, sample(destination.backupDates));
}

std::vector<BackupSpan::Move> BackupSpan::Move::detect(
    const std::vector<TMDestination>& destinations, const std::map<std::string, Known>& known, Time now)
{
    std::vector<Move> moves;
    for (const TMDestination& destination : destinations) {
        const std::optional<BackupSpan> span = BackupSpan::of(destination);
        if (!span)
            continue;
        // An unknown ID gives a move without a previous date. A known one gives a move in either
        // direction, but only if the whole second differs: 100.2 and 100.9 count as equal.
        const auto last = known.find(destination.id);
        if (last == known.end())
            moves.emplace_back(now, destination.id, span->oldest, std::nullopt, std::nullopt, span->count,
                sample(destination.backupDates), std::vector<Time>());
        else if (last->second.oldest.floorSeconds() != span->oldest.floorSeconds())
            moves.emplace_back(now, destination.id, span->oldest, last->second.oldest, last->second.seenAt, span->count,
                sample(destination.backupDates), last->second.dates);
    }
    return moves;
}

std::int64_t BackupSpan::daysSinceOldest(Time now, const platform::Calendar& calendar) const
{
    // An oldest backup in the future, or a failed calculation, counts as today.
    return std::max<std::int64_t>(0, calendar.daysBetween(oldest, now).value_or(0));
}

} // namespace corvane
