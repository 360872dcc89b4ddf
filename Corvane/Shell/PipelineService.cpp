/*
 * Opens the engine's pipeline over the resolved store file and passes callers' questions and
 * commands on to it. `start` posts `openPipeline` to the work queue; that builds the pipeline,
 * publishes it in `pipeline_` and starts it, or hands the failure to `retryLater`, which posts the
 * next attempt. Callers on other threads copy the shared pointer under `lock_` and use it after
 * the lock is released. `stop` sets `stopped_`, which `openPipeline` checks both before and after
 * the build, so that no pipeline is published once stopping has begun.
 */
#include "Corvane/Shell/PipelineService.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Invocation.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Settings.h"
#include "Sources/Backups/Disks/LocalSnapshotContents.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Base/UILanguage.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Pipeline/LivePipeline.h"
#include "Sources/Versions/VersionReader.h"

#include <exception>

namespace corvane {

using platform::Log;
using platform::Quality;

namespace {

const Log pipelineLog("pipeline");

constexpr double recorderStopAllowance = 3;

std::string queueLabel(const char* suffix) { return platform::Settings::shared().bundleIdentifier + suffix; }

Log::Level levelOf(PipelineLogLevel level)
{
    switch (level) {
    case PipelineLogLevel::debug: return Log::Level::debug;
    case PipelineLogLevel::info: return Log::Level::info;
    case PipelineLogLevel::notice: return Log::Level::notice;
    // Leaves the switch to share the return below, so a value outside the enumeration is logged as
    // an error too.
    case PipelineLogLevel::error: break;
    }
    return Log::Level::error;
}

// The returned function keeps the bare `category` pointer, so the text must outlive it; the
// callers here pass string literals.
EngineLog engineLog(const char* category)
{
    return [category](PipelineLogLevel level, const LogText& text) {
        Log::write({levelOf(level), category, text.pieces()});
    };
}

// A refused path gives nothing instead of falling back to the default store. Other exceptions pass
// through to the caller of `storeURL`, whose static then stays uninitialized, so the next call
// resolves again.
std::optional<std::string> resolveStore()
{
    try {
        const std::string store =
            StoreLocation::resolve(platform::invocation::arguments(), platform::invocation::environment());
        if (!StoreLocation::isDefaultStore(store))
            pipelineLog.notice("store overridden: ", platform::Private{store});
        return store;
    } catch (const StoreLocation::Refused& error) {
        pipelineLog.error("store: ", error.what());
        return std::nullopt;
    }
}

/// Without an answer the index goes by the journal alone.
std::optional<VersionReader::Stats> statInSnapshot(
    VersionReader& reader, const std::vector<std::string>& paths, const std::string& snapshot)
{
    // A missing answer and an exception both end as an empty result, so one unreadable snapshot
    // doesn't interrupt the index.
    try {
        auto stats = reader.statInLocalSnapshot(
            paths, VersionSource::localSnapshot(snapshot), {.lockWait = 30, .mountTimeout = 10}, [] { return false; });
        // The message repeats the `lockWait` of 30 as text; change the two together.
        if (!stats) {
            pipelineLog.notice(
                "index: no answer from a backup's local snapshot (reader busy for 30 s, or its mount went away); ",
                paths.size(), " paths left to the journal");
        }
        return stats;
    } catch (const std::exception& error) {
        pipelineLog.notice("index: a backup's local snapshot can't be read: ", error.what());
        return std::nullopt;
    }
}

// The returned contents share ownership of the reader, since the lambda holds the pointer for as
// long as it lives.
std::shared_ptr<BackupContents> localSnapshotContents(std::shared_ptr<VersionReader> reader)
{
    return LocalSnapshotContents::make(std::make_shared<TMLocalSnapshots>(true),
        [reader = std::move(reader)](const std::vector<std::string>& paths, const std::string& snapshot) {
            return statInSnapshot(*reader, paths, snapshot);
        });
}

} // namespace

const std::optional<std::string>& PipelineService::storeURL()
{
    // Allocated and never deleted, so the reference stays valid for threads that still ask while
    // statics are destroyed at exit. The static's initialization also makes simultaneous first
    // callers wait for one result.
    static const auto& store = *new std::optional<std::string>(resolveStore());
    return store;
}

// A refused path counts as scratch as well; that test comes first, so an absent store is not
// dereferenced.
bool PipelineService::isScratchStore() { return !storeURL() || !StoreLocation::isDefaultStore(*storeURL()); }

// Members are destroyed in reverse order of declaration: the work queue goes first, while the
// lock, the options and the pointer that its actions use still exist.
PipelineService::PipelineService(Options options)
    : options_(std::move(options)),
      backgroundQueue_(queueLabel(".backfill"), Quality::background),
      controlQueue_(queueLabel(".recorder"), Quality::utility),
      workQueue_(queueLabel(".index"), Quality::utility)
{}

PipelineService::~PipelineService() { stop(); }

void PipelineService::start()
{
    // The action captures a bare `this`. Once a pipeline is published, a further `start` finds
    // `pipeline_` set and changes nothing.
    workQueue_.post([this] { openPipeline(); });
}

void PipelineService::stop()
{
    // Copied out under the lock and stopped outside it, so that `status` and the others don't wait
    // while the pipeline stops.
    std::shared_ptr<Pipeline> running;
    {
        const std::lock_guard guard(lock_);
        // The exchange lets one caller through; a later one, such as the destructor after an
        // explicit `stop`, returns at once. `pipeline_` itself is kept.
        if (!std::exchange(stopped_, true))
            running = pipeline_;
    }
    if (running)
        running->stop(recorderStopAllowance);
}

void PipelineService::openPipeline()
{
    {
        const std::lock_guard guard(lock_);
        if (!options_.store || pipeline_ || stopped_)
            return;
    }
    // Built without the lock, since opening may take long and other threads ask for the status
    // meanwhile.
    std::shared_ptr<Pipeline> opened;
    try {
        opened = makePipeline();
    } catch (const std::exception& error) {
        return retryLater(error.what());
    }
    {
        // `stop` may have come during the build. It found no pipeline to stop then, so the new one
        // is dropped here without being started.
        const std::lock_guard guard(lock_);
        if (stopped_)
            return;
        pipeline_ = opened;
        openProblem_.reset();
    }
    // `openFailed_` is touched on the work queue alone and needs no lock. Success is logged
    // separately only if an earlier failure was.
    if (openFailed_)
        pipelineLog.notice("pipeline: store opened");
    pipelineLog.notice("pipeline: started (store ", platform::paths::lastComponent(*options_.store), ")");
    opened->start(); // does nothing if `stop` came in between
}

// Needs `options_.store` to be present, which `openPipeline` has checked.
std::shared_ptr<Pipeline> PipelineService::makePipeline()
{
    LivePipelineOptions live{
        .storeURL = *options_.store,
        .paths = {JournalPath::realPath(platform::folders::home())},
        .controlQueue = controlQueue_,
        .workQueue = workQueue_,
        .backgroundQueue = backgroundQueue_,
        .activity = options_.activity,
        .log = engineLog("pipeline"),
        .backfillLog = engineLog("backfill"),
        .diskTurns = options_.diskTurns,
    };
    // Copies the function instead of calling it, so the reader is not asked for until the pipeline
    // makes its contents.
    if (options_.versionReader)
        live.makeContents = [reader = options_.versionReader] { return localSnapshotContents(reader()); };
    return makeLivePipeline(live);
}

void PipelineService::retryLater(const std::string& error)
{
    // Only the first failure is logged; later ones just refresh the message that `storeProblem`
    // returns.
    if (!std::exchange(openFailed_, true))
        pipelineLog.error("pipeline: cannot open the store: ", error);
    {
        const std::lock_guard guard(lock_);
        // `since` keeps the time of the first failure: with the default interval of 300 s,
        // attempts failing at 12:00 and 12:05 both report 12:00.
        openProblem_ = {.message = error, .since = openProblem_ ? openProblem_->since : platform::Time::now()};
    }
    // Not cancelled by `stop`: an attempt that comes due afterwards ends at the first check in
    // `openPipeline`.
    workQueue_.postAfter(options_.retryInterval, [this] { openPipeline(); });
}

// The copy keeps the pipeline alive for the caller after the lock is released.
std::shared_ptr<Pipeline> PipelineService::pipeline() const
{
    const std::lock_guard guard(lock_);
    return pipeline_;
}

std::optional<TrackingStatus::StoreProblem> PipelineService::storeProblem() const
{
    // With no store `openPipeline` returns before trying, so `openProblem_` is never set; the
    // refusal is reported from here, as final and dating from the service's creation.
    if (!options_.store) {
        // tr: Backup Health, inside “Quillmere can’t open its file (%@).”: why. Lowercase, no period.
        const std::string message = UILanguage::localized("the store path was refused (see the log)");
        return TrackingStatus::StoreProblem{.message = message, .since = startedAt_, .isFinal = true};
    }
    const std::lock_guard guard(lock_);
    return openProblem_;
}

std::optional<PipelineStatus> PipelineService::status() const
{
    const std::shared_ptr<Pipeline> running = pipeline();
    return running ? std::optional(running->status()) : std::nullopt;
}

std::optional<BackupScannerStatus> PipelineService::scanStatus() const
{
    const std::optional<PipelineStatus> current = status();
    return current ? current->backupScan : std::nullopt;
}

std::optional<Pipeline::InvariantCheck> PipelineService::lastIndexCheck() const
{
    const std::shared_ptr<Pipeline> running = pipeline();
    return running ? running->lastInvariantCheck() : std::nullopt;
}

void PipelineService::noteWake()
{
    if (const std::shared_ptr<Pipeline> running = pipeline())
        running->noteWake();
}

bool PipelineService::performTrackingAction(TrackingStatus::Action::Kind kind)
{
    const std::shared_ptr<Pipeline> running = pipeline();
    if (!running)
        return false;
    // Any other kind is taken as a request to stop the scan, and the answer is then false because
    // nothing was started.
    if (kind == TrackingStatus::Action::Kind::startOlderBackupsScan)
        return running->scanOlderBackupsNow();
    running->stopBackupScan();
    return false;
}

bool PipelineService::saveBackupReads(const std::vector<BackupObservation>& reads)
{
    const std::shared_ptr<Pipeline> running = pipeline();
    if (!running)
        return false;
    // A failed save is logged and answered like a missing pipeline, so the caller needs no handler
    // of its own.
    try {
        running->indexStore()->saveBackupReads(reads);
        return true;
    } catch (const std::exception& error) {
        pipelineLog.error("pipeline: saving backup reads failed: ", error.what());
        return false;
    }
}

} // namespace corvane
