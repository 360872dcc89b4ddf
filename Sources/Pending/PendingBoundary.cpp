/*
 * Brackets the event ID up to which a backup is complete. The bracket comes from what the backup
 * point records, from samples taken while the backup ran, or from an older boundary stretched to a
 * newer backup. Only samples of the given store count, since the event IDs of different stores
 * cannot be compared.
 */
#include "Sources/Pending/PendingBoundary.h"

#include <algorithm>

namespace corvane {

std::optional<PendingBoundary> PendingBoundary::forBackupPoint(
    const BackupPoint& point, const std::optional<std::string>& storeUUID)
{
    const std::optional<std::int64_t> key = point.indexKey();
    // A point that names no store is taken as the journal's own.
    const bool isOtherStore = point.fsEventStoreUUID && point.fsEventStoreUUID != storeUUID;
    if (!key || !storeUUID || !point.lastEventID || isOtherStore)
        return std::nullopt;
    // Without an estimate both ends are the recorded ID, and the boundary is exact.
    const std::uint64_t low = point.boundaryEstimate ? point.boundaryEstimate->lower : *point.lastEventID;
    return PendingBoundary(*key, low, *point.lastEventID);
}

std::optional<PendingBoundary> PendingBoundary::boundaryRange(
    const std::vector<BoundarySample>& samples, const std::optional<std::string>& storeUUID, std::int64_t backup)
{
    constexpr double longestPause = 120; // between samples of one run, in seconds
    const platform::Time date{static_cast<double>(backup)};

    std::vector<BoundarySample> own;
    std::copy_if(samples.begin(), samples.end(), std::back_inserter(own),
        [&](const BoundarySample& sample) { return storeUUID && sample.storeUUID == *storeUUID; });
    std::stable_sort(own.begin(), own.end(), [](const auto& a, const auto& b) { return a.at < b.at; });

    // The backup's date is a whole second: its last sample may lie within that second.
    std::size_t running = own.size();
    while (running > 0 && !(own[running - 1].at < date + 1))
        --running;
    // The last sample before the end of that second must show the backup running, or no run can be
    // tied to this date.
    if (running == 0 || !own[running - 1].backupRunning)
        return std::nullopt;
    --running;
    const auto after = std::find_if(own.begin(), own.end(), [&](const auto& sample) { return !(sample.at < date); });
    const std::uint64_t high = after == own.end() ? own[running].eventID : after->eventID;

    // Walks back to the last sample before the run. For a backup dated 120 with samples at 0
    // (idle), 60 and 120 (both running), `low` is the ID sampled at 0 and `high` the one sampled
    // at 120.
    for (; running > 0; --running) {
        const BoundarySample& previous = own[running - 1];
        // A longer gap could hide the start of the run.
        if (own[running].at - previous.at > longestPause)
            return std::nullopt;
        if (!previous.backupRunning)
            return PendingBoundary(backup, previous.eventID, high);
    }
    return std::nullopt;
}

PendingBoundary PendingBoundary::extendedTo(std::int64_t newerBackup, const std::vector<BoundarySample>& samples,
    const std::optional<std::string>& storeUUID) const
{
    const platform::Time end{static_cast<double>(newerBackup) + 1};
    std::uint64_t before = high; // a sample that was dated ahead by a wrong clock has a lower ID
    for (const BoundarySample& sample : samples) {
        if (sample.storeUUID == storeUUID && sample.at < end)
            before = std::max(before, sample.eventID);
    }
    // Of the later samples, the lowest ID that is not below `before` counts. If `before` is 150
    // and later samples have 140 and 180, the result is 180.
    std::uint64_t after = EventRange::open;
    for (const BoundarySample& sample : samples) {
        if (sample.storeUUID == storeUUID && !(sample.at < end) && sample.eventID >= before)
            after = std::min(after, sample.eventID);
    }
    return {newerBackup, low, after};
}

} // namespace corvane
