/*
 * Walks through the backups and fills in a boundary for those that have a date but no event ID.
 * For each, the snapshot's time is taken from the point or chosen among the given dates, the
 * samples around it are read from the store, and the nearest one on either side gives the range. A
 * backup for which one of these steps finds nothing is returned unchanged.
 */
#include "Sources/Index/BoundaryEstimator.h"

#include "Sources/Index/Store/ChangeIndexStore.h"

#include <algorithm>

namespace corvane {

using platform::Time;

namespace {

std::optional<Time> anchorOf(
    const BackupPoint& point, std::optional<Time> previousBackup, const std::vector<Time>& dates)
{
    if (point.snapshotDate)
        return point.snapshotDate;
    // The date must be set here; estimate skips points without one.
    const std::vector<Time> candidates = BoundaryEstimator::candidateDates(*point.date, previousBackup, dates);
    const auto latest = std::ranges::max_element(candidates);
    return latest == candidates.end() ? std::nullopt : std::optional(*latest);
}

} // namespace

std::vector<BackupPoint> BoundaryEstimator::estimate(std::vector<BackupPoint> points, ChangeIndexStore& store,
    const std::vector<Time>& dates, const std::optional<std::string>& storeUUID)
{
    if (!storeUUID)
        return points;
    std::optional<Time> previousBackup;
    for (BackupPoint& point : points) {
        // Exchanged before the checks below, so that a skipped backup still counts as the previous
        // one. One without a date clears it.
        const std::optional<Time> previous = std::exchange(previousBackup, point.date);
        if (point.lastEventID || !point.date)
            continue;
        const std::optional<Time> anchor = anchorOf(point, previous, dates);
        if (!anchor)
            continue;
        const auto [from, to] = sampleWindow(*anchor);
        const std::optional<ClosedEventRange> range = bounds(*anchor, store.samples(from, to), *storeUUID);
        if (!range)
            continue;
        // With an event ID set, another pass would leave this backup alone.
        point.lastEventID = range->upper;
        point.boundaryEstimate = range;
        point.fsEventStoreUUID = storeUUID;
        point.snapshotDate = anchor;
    }
    return points;
}

std::optional<ClosedEventRange> BoundaryEstimator::bounds(
    Time anchor, const std::vector<BoundarySample>& samples, const std::string& storeUUID)
{
    const BoundarySample* lower = nullptr;
    const BoundarySample* upper = nullptr;
    for (const BoundarySample& sample : samples) {
        if (sample.storeUUID != storeUUID)
            continue;
        if (sample.at <= anchor && (!lower || sample.at > lower->at))
            lower = &sample;
        if (sample.at >= anchor + upperOffset && (!upper || sample.at < upper->at))
            upper = &sample;
    }
    // For an anchor at second 1000, lower must lie in 880 to 1000 and upper in 1005 to 1125. Event
    // IDs that fall between the two give no range.
    if (!lower || !upper || anchor - lower->at > maxSampleDistance ||
        upper->at - (anchor + upperOffset) > maxSampleDistance || upper->eventID < lower->eventID)
        return std::nullopt;
    return ClosedEventRange{lower->eventID, upper->eventID};
}

std::pair<Time, Time> BoundaryEstimator::sampleWindow(Time time)
{
    return {time - maxSampleDistance, time + (upperOffset + maxSampleDistance)};
}

std::vector<Time> BoundaryEstimator::candidateDates(
    Time backup, std::optional<Time> previousBackup, const std::vector<Time>& dates)
{
    const Time earliest = backup - snapshotLookBack;
    std::vector<Time> candidates;
    // For a backup at 18:00 after one at 15:00, these are the dates after 15:00 and up to 18:00;
    // with no previous backup, those after 06:00.
    std::ranges::copy_if(dates, std::back_inserter(candidates),
        [&](Time date) { return date <= backup && date > previousBackup.value_or(earliest) && date >= earliest; });
    return candidates;
}

} // namespace corvane
