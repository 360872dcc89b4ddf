/*
 * Runs the repeated work on the index and the journal. An index step hands the tracked
 * destinations to the leftover checks, then checks the index, then books the next steps; a
 * retention step prunes the journal and books itself again. The invariants are checked after the
 * first index run that went ahead and after a retention pass that returned a report. The result of
 * that check and the times of the booked index checks are kept under lock_.
 */
#include "Sources/Base/StoreLocation.h"
#include "Sources/Pipeline/LeftoverChecks.h"
#include "Sources/Pipeline/OldestBackupTracker.h"
#include "Sources/Pipeline/Pipeline.h"
#include "Sources/Scan/BackupScanStore.h"

#include <exception>
#include <utility>

namespace corvane {

using platform::Time;
using Level = PipelineLogLevel;

// MARK: Indexing

void Pipeline::indexStep(bool isPeriodic)
{
    attempt("backups", [this] {
        if (auto destinations = oldestBackups_->track())
            leftovers_->checkWithIndex(std::move(*destinations));
    });
    attempt("index", [this] { checkIndex(); });
    scheduleNextIndexSteps(isPeriodic);
}

void Pipeline::checkIndex()
{
    // The text is the reason to hold the run back; nothing means that the pipeline has no
    // objection.
    const auto blocker = [this]() -> std::optional<std::string> {
        if (recorder_->fillsPending())
            return "the journal is being backfilled from history";
        return std::nullopt;
    };
    const IndexRunner::Outcome outcome = indexRunner_->check(blocker, [this] { recorder_->rollOver(); });
    if (outcome.kind == IndexRunner::Outcome::Kind::ran) {
        std::unique_lock guard(lock_);
        // The exchange returns the old value, so only the caller that finds false goes on to the
        // check.
        const bool isFirst = !std::exchange(invariantsChecked_, true);
        // checkInvariants takes lock_ itself to store its result, so the lock must be free before
        // the call.
        guard.unlock();
        if (isFirst)
            checkInvariants();
    }
}

void Pipeline::scheduleNextIndexSteps(bool isPeriodic)
{
    const Time now = services_.now();
    const std::optional<Time> deadline = indexRunner_->state().waitEndsBy;
    bool isDeadlineNew = false;
    {
        const std::lock_guard guard(lock_);
        if (isPeriodic)
            periodicCheck_ = now + configuration_.indexCheckInterval;
        // A deadline gets a step of its own only if it comes before the periodic check and isn't
        // booked yet. With now at 1000 and the periodic check at 4600, a deadline of 2000 is
        // booked 1000 seconds ahead, while one of 5000 is left to the periodic check. A missing
        // deadline compares as less than now and books nothing.
        isDeadlineNew = deadline > now && (!periodicCheck_ || deadline < periodicCheck_) && deadline != deadlineCheck_;
        if (isDeadlineNew)
            deadlineCheck_ = deadline;
    }
    // This step passes true and so books its own successor; the deadline's step passes false, or
    // it would start a second periodic chain.
    if (isPeriodic)
        schedule(
            *services_.work, configuration_.indexCheckInterval, [](Pipeline& pipeline) { pipeline.indexStep(true); });
    if (isDeadlineNew)
        schedule(*services_.work, *deadline - now, [](Pipeline& pipeline) { pipeline.indexStep(false); });
}

// MARK: Pruning and checking

void Pipeline::retentionStep()
{
    attempt("retention", [this] {
        if (retention_->run())
            checkInvariants();
    });
    schedule(*services_.work, configuration_.retentionCheckInterval, &Pipeline::retentionStep);
}

void Pipeline::checkInvariants()
{
    FileLock indexLock(StoreLocation::indexLockURL(configuration_.storeURL));
    bool isTaken = false;
    try {
        isTaken = indexLock.lock();
    } catch (const std::exception&) {
        // A lock that can't be opened is treated as held by another process.
    }
    if (!isTaken)
        return log_(Level::debug, {"invariants: the index is busy; checked next time"});
    MergedBackupList list;
    try {
        list = services_.timeMachine.backupList(*services_.indexStore);
    } catch (const std::exception&) {
        return; // the index runner tells of it
    }
    const Time now = services_.now();
    try {
        IndexInvariants::Inputs inputs{
            .store = *services_.indexStore, .journal = *services_.journal, .list = list, .now = now};
        inputs.horizon = configuration_.backfillHorizon;
        inputs.indexRunner = indexRunner_->state();
        inputs.retention = retention_->state();
        // Declared outside the branch because inputs keeps a bare pointer to it until the check
        // has returned.
        std::unique_ptr<BackupScanStore> scanStore;
        if (services_.scanner) {
            scanStore = BackupScanStore::openExisting(BackupScanStore::storeURL(configuration_.storeURL));
            inputs.scanStore = scanStore.get();
            if (const auto cleanup = services_.scanner->lastChecksCleanup())
                inputs.checksCleanup = cleanup->listedKeys;
        }
        const IndexInvariants::Report report = IndexInvariants::check(inputs);
        {
            const std::lock_guard guard(lock_);
            lastInvariantCheck_ = InvariantCheck{now, report};
        }
        LogText summary;
        for (const auto& [label, value] : report.summary())
            summary = LogText(summary, summary.pieces().empty() ? "" : ", ", label, " ", value);
        log_(report.isClean() ? Level::info : Level::notice,
            {"invariants: ", report.isClean() ? "clean; " : "NOT clean; ", summary});
    } catch (const std::exception& error) {
        log_(Level::error, {"invariants: the check failed: ", error.what()});
    }
}

} // namespace corvane
