#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Base/SharedOptional.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Why a check deferred the index run.
struct IndexDeferral {
    enum class Kind {
        backingOff, // after failed runs
        blocked,
        lockFailed,
        indexUnreadable,
        noFullDiskAccess,
        backupRunning,
        indexLocked, // another process updates the index
    };

    Kind kind = Kind::blocked;
    platform::Time until; // of `backingOff` alone
    std::string message;  // of `blocked`, `lockFailed` and `indexUnreadable`

    /// For the log.
    std::string description() const;

    friend bool operator==(const IndexDeferral&, const IndexDeferral&) = default;
};

/// What a deferred index run waits for.
enum class IndexWait { backup, blocker, indexLock, fullDiskAccess };

struct IndexRunProgress {
    platform::Time startedAt;
    std::int64_t done = 0;             // pairs of backups
    std::optional<std::int64_t> total; // absent until the backup list has been read

    friend bool operator==(const IndexRunProgress&, const IndexRunProgress&) = default;
};

/// A backup disk whose backups are held.
struct HeldDisk {
    static constexpr double longHeld = 7 * 86400; // seconds until the user is told

    std::optional<std::string> name;
    platform::Time since;

    friend bool operator==(const HeldDisk&, const HeldDisk&) = default;
};

/// What the index runner last decided, what it waits for and how its runs went. A copy: only the runner changes its
/// own.
struct IndexRunnerState {
    // A run is completed when it got past reading the backup list, and accepted when it ended without errors.
    std::optional<platform::Time> lastRun; // the last completed one's start
    std::optional<double> lastRunSeconds;
    std::optional<platform::Time> lastIndexedBackup;
    std::optional<std::string> lastIndexedSignature;
    std::int64_t heldDestinations = 0;
    std::vector<HeldDisk> heldDisks;
    std::optional<platform::Time> lastAcceptedRun;
    SharedOptional<MergedBackupList> lastAcceptedList;
    SharedOptional<std::set<std::int64_t>> lastAcceptedKeys;
    std::optional<std::string> lastSummary;
    std::optional<std::string> lastError; // of the last run, or of the last reading of the list

    std::optional<IndexDeferral> deferred;
    std::optional<IndexWait> waitingFor;
    std::optional<platform::Time> waitEndsBy; // then the run goes ahead anyway
    std::optional<IndexRunProgress> running;

    std::optional<bool> fullDiskAccess; // absent until the first check
    std::vector<std::string> scopes;
    std::int64_t runs = 0; // completed
    std::optional<platform::Time> latestBackup;
    std::int64_t consecutiveFailures = 0;
    std::optional<platform::Time> lastFailure;
    std::optional<std::int64_t> lastRunBackups; // with a complete change set
    std::optional<platform::Time> retryAt;      // no run before, while the newest backup is still `retryBackup`
    std::optional<platform::Time> retryBackup;
    std::int64_t retryFailures = 0;
    std::optional<platform::Time> lastCheck;   // that came to a decision
    std::optional<platform::Time> behindSince; // the oldest backup that still lacks a change set
    bool listReplaced = false;                 // each error of the last run refused a replaced backup list
    bool listEndsEarly = false;                // each refused a list that ends early

    friend bool operator==(const IndexRunnerState&, const IndexRunnerState&) = default;
};

} // namespace corvane
