/*
 * Writes the current event position together with the time and whether a backup runs, and picks
 * the wait until the next sample. The caller keeps track of the backup's phases and passes the
 * times in, as the sampler has no changing state of its own.
 */
#include "Sources/Index/Sampling/BoundarySampler.h"

#include <algorithm>

namespace corvane {

using platform::Time;

bool BoundarySampler::isAfterSnapshot(std::string_view phase)
{
    constexpr std::string_view phases[] = {"FindingChanges", "SizingChanges", "Copying", "Finishing",
        "ThinningPostBackup", "DeletingOldBackups", "LazyThinning", "Stopping"};
    // A phase that isn't in the list counts as before the snapshot, which keeps sampling fast.
    return std::ranges::find(phases, phase) != std::end(phases);
}

BoundarySampler::Outcome BoundarySampler::sample(const platform::Clock& now) const
{
    const bool isRunning = activity->isBackupRunning();
    const std::optional<std::string> storeUUID = clock->storeUUID();
    if (!storeUUID)
        return {isRunning, false};
    const Time at = now();
    store->write({at, clock->currentEventID(), *storeUUID, isRunning});
    return {isRunning, true};
}

std::pair<bool, double> BoundarySampler::sampleAndInterval(const platform::Clock& now) const
{
    const bool isRunning = sample(now).backupRunning;
    return {isRunning, isRunning ? busyInterval : idleInterval};
}

double BoundarySampler::nextInterval(
    bool backupRunning, std::optional<Time> runningSince, std::optional<Time> afterSnapshotSince, Time now) const
{
    if (!backupRunning)
        return idleInterval;
    // Both waits must be over. With the defaults, 200 seconds of running and 10 after the snapshot
    // still give 1 second; at 15 after it the interval becomes 10.
    const bool isPastSnapshot = runningSince && now - *runningSince >= busyWindow && afterSnapshotSince &&
                                now - *afterSnapshotSince >= afterSnapshotSettle;
    return isPastSnapshot ? std::max(busyInterval, runningInterval) : busyInterval;
}

} // namespace corvane
