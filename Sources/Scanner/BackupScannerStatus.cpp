/*
 * Keeps the scanner's phase and answers, from it and from the destination, the work left and the
 * user's own scan, what can be offered or said about older backups. Phase changes go through
 * setPhase, which also keeps hasReachableWork_ up to date; the queries only read.
 */
#include "Sources/Scanner/BackupScannerStatus.h"

namespace corvane {

using Phase = BackupScannerStatus::Phase;

void BackupScannerStatus::setPhase(Phase phase)
{
    phase_ = phase;
    current_.reset();
    switch (phase) {
    case Phase::scanning:
    case Phase::waitingToSave: hasReachableWork_ = true; break;
    case Phase::waitingForDisk:
    case Phase::noBackupList:
    case Phase::severalDestinations:
    case Phase::otherDestination:
    case Phase::otherProcess:
    case Phase::waitingForNeighbour:
    case Phase::suspended:
    case Phase::idle: hasReachableWork_ = false; break;
    case Phase::stopped:
        hasReachableWork_ = false;
        // A stopped scanner has no user scan left to wind down, so userScanStopping must not stay
        // true.
        manual.stopping = false;
        break;
    // The earlier answer is kept: scanning followed by pausedForReads leaves it true, idle
    // followed by checking leaves it false.
    case Phase::starting: // these say nothing about the work
    case Phase::checking:
    case Phase::pausedForBackup:
    case Phase::waitingForBackupStatus:
    case Phase::pausedOnBattery:
    case Phase::pausedForReads:
    case Phase::waitingForIndex: break;
    }
}

void BackupScannerStatus::setScanning(std::int64_t newerKey)
{
    // Has to come first, because setPhase clears current_.
    setPhase(Phase::scanning);
    current_ = newerKey;
}

bool BackupScannerStatus::hasMountedVolume() const
{
    return diskLookup && destination && diskLookup->hasMountedVolume(destination->id);
}

bool BackupScannerStatus::waitsForMountedLocalDisk() const
{
    return hasWorkLeft() && !manual.isActive() && phase_ == Phase::waitingForDisk && isLocal() && hasMountedVolume();
}

bool BackupScannerStatus::offersNetworkScan() const
{
    // A failed user scan rules this offer out and is what offersRetry requires, so the two never
    // hold together.
    return hasWorkLeft() && !manual.isActive() && !manual.failure &&
           (phase_ == Phase::waitingForDisk || phase_ == Phase::pausedOnBattery) && isNetwork() &&
           !timeMachineMountsBackups;
}

bool BackupScannerStatus::offersRetry() const
{
    const bool isWaiting =
        phase_ == Phase::waitingForDisk || phase_ == Phase::pausedOnBattery || phase_ == Phase::waitingForNeighbour;
    return !manual.isActive() && manual.failure && hasWorkLeft() && isNetwork() && isWaiting &&
           !timeMachineMountsBackups;
}

bool BackupScannerStatus::userScanStopping() const { return !manual.state && manual.stopping && hasWorkLeft(); }

bool BackupScannerStatus::localScanUnderWay() const
{
    if (!hasWorkLeft() || !isLocal() || manual.isActive())
        return false;
    switch (phase_) {
    case Phase::scanning:
    case Phase::waitingToSave: return true;
    case Phase::checking:
    case Phase::pausedForBackup:
    case Phase::pausedOnBattery:
    // A pause counts only if it interrupted reachable work, which setPhase remembers.
    case Phase::pausedForReads: return hasReachableWork_;
    // Entering this phase cleared hasReachableWork_, so the mounted volume decides instead.
    case Phase::waitingForDisk: return hasMountedVolume();
    default: return false;
    }
}

bool BackupScannerStatus::networkScanPending() const
{
    if (!hasWorkLeft() || manual.isActive() || manual.failure || !isNetwork())
        return false;
    switch (phase_) {
    case Phase::starting:
    case Phase::pausedForBackup:
    case Phase::waitingForBackupStatus:
    case Phase::pausedOnBattery:
    case Phase::pausedForReads:
    case Phase::waitingForDisk:
    case Phase::waitingForIndex:
    case Phase::waitingForNeighbour: return true;
    case Phase::scanning:
    case Phase::checking:
    // In these phases the scanner is already at work, so a network scan counts as pending only if
    // timeMachineMountsBackups is set.
    case Phase::waitingToSave: return timeMachineMountsBackups;
    default: return false;
    }
}

std::optional<BackfillPlan::Context> BackupScannerStatus::olderBackupsNote() const
{
    switch (phase_) {
    // Answered before the progress is looked at, so this note appears even without any.
    case Phase::severalDestinations: return BackfillPlan::Context{horizon, scopes, false, true};
    case Phase::noBackupList:
    case Phase::otherDestination:
    case Phase::suspended:
    case Phase::stopped: return std::nullopt;
    default: break;
    }
    if (!progress)
        return std::nullopt;
    bool isLocalDisk = isLocal();
    // While work waits for the disk, a mounted volume turns the flag off: a local disk gives true
    // if it isn't mounted and false if it is. Without a disk lookup, isLocal alone decides.
    if (hasWorkLeft() && !manual.isActive() && phase_ == Phase::waitingForDisk && diskLookup)
        isLocalDisk = isLocalDisk && !hasMountedVolume();
    return BackfillPlan::Context{horizon, scopes, isLocalDisk, false};
}

} // namespace corvane
