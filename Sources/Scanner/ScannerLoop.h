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

/// The work of the scanner's thread: it decides on one thing at a time, does it, and says how long to wait.
class ScannerLoop {
public:
    ScannerLoop(BackupScannerConfiguration configuration, ScannerServices services);

    /// Until the scanner is stopped. `hasEnded` is signalled then.
    void run();
    platform::Semaphore hasEnded;

    /// One step. Nothing that goes wrong in it ends the loop.
    ScannerOutcome step();
    /// Keeps the status true while the scanner has yet to begin by itself.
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
    /// Whether the backups can only be had once the user asks for them.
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
