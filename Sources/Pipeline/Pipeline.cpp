/*
 * Builds the parts of the engine from the given services, starts and stops them, and gathers their
 * status. `start` only queues the first control step; the steps then go through `schedule`, which
 * holds the pipeline weakly and drops what comes after a stop. One mutex guards the flags and
 * times shared by the schedulers' steps and the callers. `stop` sets its flag first, then ends the
 * leftover checks, the scanner and the recorder, and only then tries to let the recorder lock go.
 */
#include "Sources/Pipeline/Pipeline.h"

#include "Sources/Base/StoreLocation.h"
#include "Sources/Pipeline/LeftoverChecks.h"
#include "Sources/Pipeline/OldestBackupTracker.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace corvane {

using platform::Time;

namespace {

// In seconds, and in addition to the timeout that `stop` passes to the recorder.
constexpr double scannerStopTimeout = 5;

// The function shares ownership of the sink, so parts that keep a copy can still log when the
// pipeline itself is gone.
EngineLog logThrough(const std::shared_ptr<ErrorSink>& sink)
{
    return [sink](PipelineLogLevel level, const LogText& text) { sink->log(level, text); };
}

} // namespace

// MARK: Construction

Pipeline::Pipeline(Configuration configuration, Services services)
    : configuration_(std::move(configuration)),
      services_(std::move(services)),
      errors_(std::make_shared<ErrorSink>(services_.log, services_.now)),
      log_(logThrough(errors_)),
      recorderLock_(std::make_shared<FileLock>(StoreLocation::recorderLockURL(configuration_.storeURL))),
      recorder_(std::make_shared<JournalRecorder>(services_.recorderStore ? services_.recorderStore : services_.journal,
          services_.fillStore ? services_.fillStore : services_.journal, services_.source, configuration_.recorder,
          services_.control, services_.filler, services_.now, log_)),
      indexRunner_(makeIndexRunner()),
      retention_(makeRetentionRunner()),
      oldestBackups_(std::make_shared<OldestBackupTracker>(
          services_.timeMachine.destinations, services_.indexStore, services_.now, log_)),
      leftovers_(std::make_shared<LeftoverChecks>(LeftoverChecks::Services{.sources = services_.timeMachine.leftovers,
          .destinations = services_.timeMachine.destinations,
          .journal = services_.journal,
          .activity = services_.activity,
          .schedule = services_.leftoverWork,
          .now = services_.now,
          .log = log_}))
{
    // Captures the index runner and not the pipeline, so the scanner does not keep the pipeline
    // alive.
    if (services_.scanner)
        services_.scanner->setIndexReady([runner = indexRunner_] {
            const IndexRunner::State state = runner->state();
            // A failed run counts too, so that an index that can't be built does not hold the
            // scanner back.
            return state.runs > 0 || state.consecutiveFailures > 0;
        });
}

Pipeline::~Pipeline() = default;

std::shared_ptr<IndexRunner> Pipeline::makeIndexRunner() const
{
    IndexRunner::Services runner;
    runner.store = services_.indexStore;
    runner.makeRun = [source = services_.source, makeIndexer = services_.makeIndexer,
                         makeCatalog = services_.timeMachine.makeCatalog, store = services_.indexStore] {
        // Read when a run is made, not at construction, and once for both, so that indexer and
        // catalog work with the same identifier.
        const std::optional<std::string> storeUUID = source->storeUUID();
        return IndexRunner::Run{makeIndexer(storeUUID), makeCatalog(storeUUID, store)};
    };
    runner.localSnapshots = services_.timeMachine.localSnapshots;
    runner.scopes = configuration_.paths;
    runner.listCheck = [read = services_.timeMachine.listCheck, store = services_.indexStore] { return read(*store); };
    runner.activity = services_.activity;
    // The same file as in `makeRetentionRunner`, though each runner has a lock object of its own.
    // A change of the path must be made in both places.
    runner.indexLock = std::make_shared<FileLock>(StoreLocation::indexLockURL(configuration_.storeURL));
    runner.now = services_.now;
    runner.log = log_;
    runner.horizon = configuration_.backfillHorizon;
    return std::make_shared<IndexRunner>(std::move(runner));
}

std::shared_ptr<RetentionRunner> Pipeline::makeRetentionRunner() const
{
    RetentionRunner::Services runner;
    runner.journal = services_.journal;
    runner.index = services_.indexStore;
    runner.source = services_.source;
    runner.backupList = [read = services_.timeMachine.backupList, store = services_.indexStore] {
        return read(*store);
    };
    // Needs `indexRunner_` to be built already. Members are initialised in the order of their
    // declaration, so it must stay declared before `retention_`.
    runner.lastAcceptedKeys = [runner = indexRunner_] { return runner->state().lastAcceptedKeys; };
    runner.indexLock = std::make_shared<FileLock>(StoreLocation::indexLockURL(configuration_.storeURL));
    runner.now = services_.now;
    runner.log = log_;
    runner.appHorizon = configuration_.backfillHorizon;
    return std::make_shared<RetentionRunner>(std::move(runner));
}

// MARK: Start and stop

void Pipeline::start()
{
    {
        // The guard ends with this block because `schedule` takes the same mutex, which can't be
        // locked twice by one thread.
        const std::lock_guard guard(lock_);
        if (std::exchange(isStarted_, true) || isStopped_)
            return;
    }
    schedule(*services_.control, 0, &Pipeline::controlStep);
    // The weak pointer keeps the callback from prolonging the life of the checks.
    services_.activity->onBackupEnd([weak = std::weak_ptr(leftovers_)] {
        if (const auto leftovers = weak.lock())
            leftovers->backupEnded();
    });
    if (services_.scanner)
        services_.scanner->start();
}

void Pipeline::stop(double timeout)
{
    {
        const std::lock_guard guard(lock_);
        // From here on `schedule` queues nothing more, and steps already queued return without
        // doing their work. A step that is running goes on.
        isStopped_ = true;
    }
    leftovers_->stop();
    if (services_.scanner)
        services_.scanner->stop(scannerStopTimeout);
    recorder_->stop(timeout);
    {
        // Set only after the recorder has been stopped. If it were set earlier, a start that ends
        // meanwhile could release the file lock while the recorder is still stopping.
        const std::lock_guard guard(lock_);
        hasRecorderEnded_ = true;
    }
    // Does nothing while `takeRecorderLock` is still under way; that method then releases the lock
    // at its own end.
    releaseRecorderLock();
}

bool Pipeline::isStopped() const
{
    const std::lock_guard guard(lock_);
    return isStopped_;
}

void Pipeline::schedule(SamplingScheduler& scheduler, double after, std::function<void(Pipeline&)> step)
{
    const std::lock_guard guard(lock_); // `stop` waits: afterwards the queues may end, though a step still runs
    if (isStopped_)
        return;
    // The scheduler is called with the mutex held, so it must not run the step within this call:
    // the step asks `isStopped`, which would lock the mutex again.
    scheduler.schedule(after, [weak = weak_from_this(), step = std::move(step)] {
        // The shared pointer keeps the pipeline alive until the step has ended.
        const std::shared_ptr<Pipeline> pipeline = weak.lock();
        if (pipeline && !pipeline->isStopped())
            pipeline->attempt("pipeline", [&] { step(*pipeline); });
    });
}

void Pipeline::attempt(const char* component, const platform::Action& work) const
{
    try {
        work();
    } catch (const std::exception& error) {
        log_(PipelineLogLevel::error, {component, ": ", error.what()});
    }
}

// MARK: Older backups

bool Pipeline::scanOlderBackupsNow() { return services_.scanner && services_.scanner->scanOlderBackupsNow(); }

void Pipeline::stopBackupScan()
{
    if (services_.scanner)
        services_.scanner->stopManualScan();
}

void Pipeline::noteWake()
{
    if (services_.scanner)
        services_.scanner->noteWake();
}

// MARK: Status

PipelineStatus Pipeline::status() const
{
    const Time now = services_.now();
    Status status;
    status.storePath = configuration_.storeURL;
    {
        // Held only for the pipeline's own fields. The other parts are asked afterwards, without
        // it, so the status is not a picture of one single moment.
        const std::lock_guard guard(lock_);
        status.startedAt = startedAt_;
        status.recorderLockTried = lockTried_;
        if (catchUpStart_) {
            status.catchUpFrom = catchUpStart_->id;
            status.catchUpFromBackup = catchUpStart_->backup;
        }
        for (const std::optional<Time>& check : {periodicCheck_, deadlineCheck_}) {
            // Takes the earlier of the checks still to come: at 12:00, with checks at 12:05 and
            // 12:02, it is 12:02. A check that is not set compares as less than any time and is
            // passed over like one in the past.
            if (check > now)
                status.nextIndexCheck = std::min(status.nextIndexCheck.value_or(*check), *check);
        }
    }
    if (const auto last = services_.activity->last()) {
        status.backup = last->status;
        status.backupReadAt = last->at;
    }
    status.recorderLockHeld = recorderLock_->isHeld();
    status.recorder = recorder_->status();
    status.index = indexRunner_->state();
    status.retention = retention_->state();
    if (const auto error = errors_->last()) {
        status.lastError = error->text;
        status.lastErrorAt = error->at;
    }
    if (services_.scanner)
        status.backupScan = services_.scanner->status();
    status.backupScanProblem = services_.scannerProblem;
    return status;
}

std::optional<Pipeline::InvariantCheck> Pipeline::lastInvariantCheck() const
{
    // The result is a copy made under the mutex, since the work schedule may replace the check at
    // any time.
    const std::lock_guard guard(lock_);
    return lastInvariantCheck_;
}

} // namespace corvane
