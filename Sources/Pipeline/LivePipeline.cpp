/*
 * Puts a pipeline together from the caller's options: it opens the stores, sets up the event
 * source, the maker of indexers and the schedulers, and hands them over as one bundle of services.
 * A journal or index store that can't be opened throws to the caller, while a scanner that can't
 * be opened is logged and noted in the services.
 */
#include "Sources/Pipeline/LivePipeline.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Journal/Recording/FSEventsHistoryReplayer.h"
#include "Sources/Journal/Recording/FSEventsSource.h"
#include "Sources/Journal/SelfExclusion.h"
#include "Sources/Scanner/LiveBackupScanner.h"

#include <exception>

namespace corvane {
namespace {

constexpr double replayTimeout = 900;
constexpr auto quality = platform::Quality::utility;

void addScanner(
    Pipeline::Services& services, const LivePipelineOptions& options, const PipelineConfiguration& configuration)
{
    // The scanner stays empty here as it does after a failure to open; only the failure sets
    // scannerProblem.
    if (!options.scanOlderBackups)
        return;
    try {
        services.scanner = makeLiveBackupScanner(options.storeURL, configuration.paths, options.activity,
            options.manualOnly, options.backfillLog ? options.backfillLog : options.log);
        if (options.diskTurns)
            services.scanner->setDiskTurns(options.diskTurns);
    } catch (const std::exception& error) {
        options.log(PipelineLogLevel::error,
            {"backfill: cannot open the scan file: ", error.what(), "; older backups aren't scanned"});
        services.scannerProblem = error.what();
    }
}

/// It outlives every pipeline: the last one may be destroyed by an action of its own.
platform::Executor& leftoversQueue()
{
    // Never deleted, so no destructor ends the queue at exit. The pipelines of a process share it.
    static auto& queue = *new platform::SerialQueue("corvane.leftovers", quality);
    queue.poster(); // starts its thread: without one the pipeline isn't opened yet, and later no check fails for that
    return queue;
}

std::shared_ptr<SamplingScheduler> scheduler(platform::Executor& queue)
{
    return std::make_shared<DispatchSamplingScheduler>(queue);
}

} // namespace

std::shared_ptr<Pipeline> makeLivePipeline(const LivePipelineOptions& options)
{
    const PipelineConfiguration configuration(options.storeURL, options.paths);
    Pipeline::Services services;
    services.journal = std::make_shared<JournalStore>(options.storeURL);
    services.indexStore = std::make_shared<ChangeIndexStore>(options.storeURL);
    addScanner(services, options, configuration);
    // The recorder and the filler get JournalStore objects of their own on the same store, apart
    // from the one the indexers use.
    services.recorderStore = std::make_shared<JournalStore>(options.storeURL);
    services.fillStore = std::make_shared<JournalStore>(options.storeURL);
    services.source = std::make_shared<FSEventsSource>(platform::machine::dataVolume, quality, quality);
    services.timeMachine = options.sources;
    // Captures copies and shared pointers, since the options may be gone when an indexer is made.
    // The self-exclusion is worked out once, while the exclusions and the backup contents are
    // obtained anew for each indexer.
    services.makeIndexer = [store = services.indexStore, journal = services.journal,
                               makeContents = options.makeContents, exclusions = options.sources.exclusions,
                               selfExclusion = SelfExclusion::forStore(options.storeURL)](
                               const std::optional<std::string>& storeUUID) {
        ChangeIndexer indexer;
        indexer.store = store;
        indexer.journal = journal;
        indexer.replayer = std::make_shared<FSEventsHistoryReplayer>(journal, replayTimeout, quality);
        indexer.builder.fs = std::make_shared<LiveFileSystem>();
        // The function is optional, and calling an empty std::function would throw.
        indexer.builder.backupContents = makeContents ? makeContents() : nullptr;
        indexer.builder.exclusions = exclusions();
        indexer.builder.selfExclusion = selfExclusion;
        indexer.currentStoreUUID = storeUUID;
        return indexer;
    };
    services.activity = options.activity;
    services.control = scheduler(options.controlQueue);
    services.work = scheduler(options.workQueue);
    services.filler = scheduler(options.backgroundQueue);
    // Uses the shared queue instead of one of the caller's executors, so listing a slow disk
    // doesn't hold up their work.
    services.leftoverWork = scheduler(leftoversQueue());
    services.now = platform::Time::now;
    services.log = options.log;
    return std::make_shared<Pipeline>(configuration, std::move(services));
}

} // namespace corvane
