/*
 * Records a practice machine's file events in a journal and indexes its backups with the help of
 * that journal. Journal and change index are opened at one store path and live as long as the
 * machine, while the recorder can be stopped and started again and an indexer is put together for
 * each run. index() first records the list of backups, then updates the change sets, which
 * changeSet() and changes() read back from the index. Writing and reading both name the home
 * folder by its real path; the two have to match for a set to be found.
 */
#include "Examples/PracticeMachine/Indexed/IndexedMachine.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/Disks/LocalSnapshotContents.h"
#include "Sources/Backups/TimeMachine/TMExclusionChecker.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Index/PreferencesBackupCatalog.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Indexer/DestinationRun.h"
#include "Sources/Journal/Recording/FSEventsHistoryReplayer.h"
#include "Sources/Journal/Recording/FSEventsSource.h"

#include <algorithm>

using namespace corvane;
using platform::machine::dataVolume;

namespace {

constexpr double timeout = 60;
constexpr auto quality = platform::Quality::utility;

std::shared_ptr<const EventSource> events() { return std::make_shared<FSEventsSource>(dataVolume, quality, quality); }

// Answers nothing if no snapshot has that name, which is different from an empty result. A path
// whose lookup is unknown is left out; others are entered with the stat of their lookup.
std::optional<LocalSnapshotContents::Stats> readSnapshot(const std::vector<std::string>& paths, const std::string& name)
{
    const auto snapshots = platform::disks::snapshots(dataVolume);
    const auto snapshot = std::ranges::find(snapshots, name, &platform::disks::Snapshot::name);
    if (snapshot == snapshots.end())
        return std::nullopt;
    LiveFileSystem files;
    LocalSnapshotContents::Stats stats;
    for (const std::string& path : paths) {
        const FileLookup lookup = files.lookup(snapshot->tree + path);
        if (lookup.kind() != FileLookup::Kind::unknown)
            stats.emplace(path, lookup.stat());
    }
    return stats;
}

PracticeMachine::Options recordingEvents(PracticeMachine::Options options)
{
    options.recordsEvents = true;
    return options;
}

} // namespace

// The base class comes first: it has pointed HOME and the XDG variables at the temporary folder
// before the default store is asked for.
IndexedMachine::IndexedMachine(const Options& options)
    : PracticeMachine(recordingEvents(options)),
      storePath_(StoreLocation::defaultStore()),
      journal_(std::make_shared<JournalStore>(storePath_)),
      index_(std::make_shared<ChangeIndexStore>(storePath_)),
      contents_(LocalSnapshotContents::make(std::make_shared<TMLocalSnapshots>(false), readSnapshot)),
      control_("recorder"),
      filler_("gaps")
{
    startRecorder();
}

// Recording ends before the base class removes the folder that the machine lies in.
IndexedMachine::~IndexedMachine() { stopRecorder(); }

void IndexedMachine::startRecorder()
{
    recorder_ = std::make_shared<JournalRecorder>(journal_, nullptr, events(),
        RecorderConfiguration{.paths = {JournalPath::realPath(home())}},
        std::make_shared<DispatchSamplingScheduler>(control_), std::make_shared<DispatchSamplingScheduler>(filler_),
        platform::Time::now, [](PipelineLogLevel, const LogText&) {});
    // The journal outlives the recorder, so one that is started after stopRecorder() is given the
    // last event ID that the earlier one left there.
    recorder_->start([this] { return journal_->lastEventID(); });
}

void IndexedMachine::stopRecorder()
{
    if (recorder_)
        recorder_->stop(timeout);
    // From here until startRecorder(), checkpoint() must not be called, as it uses this pointer
    // unchecked.
    recorder_.reset();
}

ChangeIndexer IndexedMachine::indexer() const
{
    ChangeIndexer indexer;
    indexer.store = index_;
    indexer.journal = journal_;
    indexer.replayer = std::make_shared<FSEventsHistoryReplayer>(journal_, timeout, quality);
    indexer.builder = {.fs = std::make_shared<LiveFileSystem>(),
        .backupContents = canReadBackups ? contents_ : nullptr,
        .exclusions = std::make_shared<TMExclusionChecker>(timeout),
        .selfExclusion = SelfExclusion::forStore(storePath_)};
    indexer.currentStoreUUID = events()->storeUUID();
    return indexer;
}

std::vector<ChangeSetRecord> IndexedMachine::index(const ChangeIndexer::UpdateOptions& options)
{
    ChangeIndexer indexer = this->indexer();
    PreferencesBackupCatalog catalog({.preferredStoreUUID = indexer.currentStoreUUID, .index = index_});
    TMLocalSnapshots snapshots(false);
    // Has to come before lastList() is dereferenced below.
    std::vector<BackupPoint> backups = indexer.recordBackupList(catalog, &snapshots);

    const std::string scope = JournalPath::realPath(home());
    const platform::Time now = platform::Time::now();
    const auto run = DestinationRun::run(
        *catalog.lastList(), backups, {scope}, indexer, now, [](PipelineLogLevel, const LogText&) {});
    // A copy, since the run's notJudged takes the place of the caller's. Without a run the
    // caller's options stand.
    ChangeIndexer::UpdateOptions updateOptions = options;
    if (run)
        updateOptions.notJudged = run->notJudged;
    std::vector<ChangeSetRecord> sets = indexer.update(scope, backups, updateOptions);
    if (run)
        run->accept(backups, *index_, now);
    return sets;
}

std::optional<ChangeSetRecord> IndexedMachine::changeSet(const PracticeBackup& backup) const
{
    return index_->changeSetByNewerKey(JournalPath::realPath(home()), backup.key());
}

std::vector<ChangeEntry> IndexedMachine::changes(const PracticeBackup& backup) const
{
    const std::optional<ChangeSetRecord> set = changeSet(backup);
    // Empty both where no set is stored and where the set has no entries; changeSet() tells the
    // two apart.
    return set ? index_->checkedEntries(*set->id) : std::vector<ChangeEntry>();
}
