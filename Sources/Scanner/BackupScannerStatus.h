#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Scan/BackfillPlan.h"
#include "Sources/Scanner/Disks/BackupDiskLookup.h"
#include "Sources/Scanner/ManualScanStatus.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What the scanner of older backups does, as the application shows it. A value: the scanner hands out copies.
struct BackupScannerStatus {
    enum class Phase {
        starting, // automatic scanning has not begun
        scanning,
        checking,
        pausedForBackup, // this and the following: temporary pauses
        waitingForBackupStatus,
        pausedOnBattery,
        pausedForReads,
        waitingForDisk,
        waitingForIndex,
        waitingToSave,
        noBackupList, // this and the following: blocked until something outside changes
        severalDestinations,
        otherDestination,
        otherProcess,
        waitingForNeighbour, // every pair that is left has failed and is tried again later
        suspended,
        idle, // nothing is left
        stopped,
    };
    friend constexpr auto caseNames(Phase)
    {
        return std::to_array<std::string_view>({"starting", "scanning", "checking", "pausedForBackup",
            "waitingForBackupStatus", "pausedOnBattery", "pausedForReads", "waitingForDisk", "waitingForIndex",
            "waitingToSave", "noBackupList", "severalDestinations", "otherDestination", "otherProcess",
            "waitingForNeighbour", "suspended", "idle", "stopped"});
    }

    std::optional<BackfillPlan::Progress> progress;
    std::optional<std::string> lastError;
    std::optional<platform::Time> lastErrorAt;
    std::int64_t checks = 0; // the scanner's self-checks
    std::int64_t mismatches = 0;
    std::optional<platform::Time> lastSavedAt;
    double horizon = 3 * 86'400; // seconds
    std::vector<std::string> scopes;
    ManualScanStatus manual;
    std::optional<ScanDestination> destination;
    bool timeMachineMountsBackups = false;
    std::optional<BackupDiskLookup> diskLookup; // while the scanner waits for the disk

    Phase phase() const { return phase_; }
    /// Whether there was something to scan that could be reached, when that was last known.
    bool hasReachableWork() const { return hasReachableWork_; }
    /// The newer backup of the pair that is scanned or saved now.
    std::optional<std::int64_t> current() const { return current_; }

    void setPhase(Phase phase);
    void setScanning(std::int64_t newerKey);
    void clearCurrent() { current_.reset(); }

    // What to offer and to say:

    bool hasWorkLeft() const { return progress && progress->hasWorkLeft(); }
    /// The disk is there, but its backups can't be opened.
    bool waitsForMountedLocalDisk() const;
    bool offersNetworkScan() const;
    bool offersRetry() const;
    bool userScanStopping() const;
    bool localScanUnderWay() const;
    bool networkScanPending() const;
    /// What a note about older backups has to know; nothing where there is nothing to note.
    std::optional<BackfillPlan::Context> olderBackupsNote() const;

    friend bool operator==(const BackupScannerStatus&, const BackupScannerStatus&) = default;

private:
    bool hasMountedVolume() const;
    bool isNetwork() const { return destination && destination->isNetwork; }
    bool isLocal() const { return destination && !destination->isNetwork; }

    Phase phase_ = Phase::starting;
    bool hasReachableWork_ = false;
    std::optional<std::int64_t> current_;
};

} // namespace corvane
