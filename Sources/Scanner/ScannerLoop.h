#pragma once

#include "Platform/Threads/Semaphore.h"
#include "Sources/Scanner/Disks/ImageEjects.h"
#include "Sources/Scanner/Pairs/ChecksCleanup.h"
#include "Sources/Scanner/Pairs/PairChecks.h"
#include "Sources/Scanner/Pairs/PairWalk.h"
#include "Sources/Scanner/ScanProgress.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// The main loop of the scanner's thread: each step chooses one job, does it, and returns how long to wait.
class ScannerLoop {
public:
    ScannerLoop(BackupScannerConfiguration configuration, ScannerServices services);

    /// Runs until the scanner is stopped, then signals `hasEnded`.
    void run();
    platform::Semaphore hasEnded;

    /// One step. No failure in a step ends the loop.
    ScannerOutcome step();
    /// Keeps the status current during the start delay.
    void refreshBeforeStart();

    ScannerContext& context() { return *context_; }
    UserScans& userScans() { return *userScans_; }
    const ChecksCleanup& checksCleanup() const { return checksCleanup_; }

private:
    using Phase = ScannerContext::Phase;
    /// What a step knows by the time it plans.
    struct Listed {
        platform::Time now;
        ScanBackupList list;
        std::map<std::int64_t, std::string> names; // by key
        std::set<std::int64_t> keys;
        BackfillPlan::RecordsByScope records;
        std::vector<BackfillPlan::Pair> planned;

        const BackfillPlan::Pair* find(BackfillPlan::PairKeys pair) const;
        ScanPair named(const BackfillPlan::Pair& pair) const;
    };

    /// What to wait for before anything can be decided.
    std::optional<ScannerOutcome> checkMayWork();
    bool takeFileLock() const;
    ScannerOutcome decide();
    ScannerOutcome waitForList(Phase blocked);
    ScannerOutcome waitForIndex(const ScanBackupList& list);
    ScannerOutcome waitForReadableIndex(const std::exception& error);
    void plan(Listed& listed);
    ScannerOutcome work(const Listed& listed);
    void restartWalksForNewScopes() const;
    std::vector<BackupScanStore::PairScan> dropUnplanned(const Listed& listed) const;
    ScannerOutcome waitForPairs(const std::vector<BackupScanStore::PairScan>& stored,
        const std::set<BackfillPlan::PairKeys>& heldBack, platform::Time now);

    bool timeMachineMountsBackups() const;
    /// Whether the backups can only be reached in a user-started scan.
    bool waitsForUser(const ScanBackupList& list, bool isMounted) const;
    void release();
    void noteLetGo();
    void workOrWait(platform::Time automaticFrom);
    void noteFailure(const std::exception& error);
    void sleep(double seconds);
    void end();

    const std::shared_ptr<ScannerContext> context_;
    const std::shared_ptr<UserScans> userScans_;
    DestinationCheck destination_;
    ScanProgress progress_;
    OpenBackups backups_;
    ImageEjects ejects_;
    PairFailures failures_;
    PairOpening opening_;
    PairSaving saving_;
    SkippedFolders skippedFolders_;
    ScanSuspension suspension_;
    PairChecks checks_;
    ChecksCleanup checksCleanup_;
};

} // namespace corvane
