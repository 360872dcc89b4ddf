/*
 * Creates the long-lived objects that browser windows share with the shell, and wires up the
 * source and version provider of a new window. The shared objects are function-local statics: the
 * first caller builds them, other threads wait, and they are never destroyed. Source and provider
 * refer to each other, so one direction is weak. Cleaning up after earlier runs goes through the
 * same ledger and version cache that the windows use.
 */
#include "Corvane/Browser/Window/BrowserWindowController.h"

#include "Corvane/Browser/Model/UnavailableBrowser.h"
#include "Corvane/Shell/AppPreferences.h"
#include "Corvane/Shell/PipelineService.h"
#include "CorvaneAppModel/FolderOverridesStore.h"
#include "Platform/Foundation/Invocation.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Sources/Backups/Disks/BackupDiskTurns.h"
#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Index/DestinationRoute.h"
#include "Sources/Index/Sampling/LiveEventClock.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/StoreBrowser/StoreBrowser.h"
#include "Sources/Versions/LiveVersionProvider.h"
#include "Sources/Versions/RestoreLedger.h"

#include <atomic>

namespace corvane {
namespace {

// Atomic because it may be set and read on different threads without a lock.
std::atomic<bool> isVersionReaderUsed = false;

// The version reader's route and the restore ledger both take their location from here, so they
// agree on one store even when the service has no URL.
std::string storeOrDefault() { return PipelineService::storeURL().value_or(StoreLocation::defaultStore()); }

// Runs once, from sharedVersionReader. The disk turns and route are set before the reader is
// returned, so no caller sees it without them.
std::shared_ptr<VersionReader> makeVersionReader()
{
    const auto reader = std::make_shared<VersionReader>(
        VersionCache::startSession(VersionCache::defaultParent(), VersionCache::linksParent()),
        LiveEventClock(platform::machine::dataVolume).storeUUID());
    reader->setDiskTurns(BrowserWindowController::sharedDiskTurns());
    reader->setRoute(DestinationRoute::makeResolver(storeOrDefault(), TMPreferences::filePath()));
    return reader;
}

} // namespace

const std::shared_ptr<VersionReader>& BrowserWindowController::sharedVersionReader()
{
    // The heap object outlives static destruction, so a thread still running at exit does not find
    // it destroyed.
    static const auto& reader = *new std::shared_ptr(makeVersionReader());
    return reader;
}

const std::shared_ptr<VersionReader>& BrowserWindowController::useVersionReader()
{
    // Set before the reader is made, so that versionReaderUsed already answers true while another
    // thread is still building it.
    isVersionReaderUsed = true;
    return sharedVersionReader();
}

bool BrowserWindowController::versionReaderUsed() { return isVersionReaderUsed; }

const std::shared_ptr<RestoreLedger>& BrowserWindowController::sharedRestoreLedger()
{
    static const auto& ledger =
        *new std::shared_ptr(std::make_shared<RestoreLedger>(RestoreLedger::besideStore(storeOrDefault())));
    return ledger;
}

const std::shared_ptr<BackupDiskTurns>& BrowserWindowController::sharedDiskTurns()
{
    static const auto& turns = *new std::shared_ptr(std::make_shared<BackupDiskTurns>());
    return turns;
}

const FolderOverridesStore& sharedOverridesStore()
{
    static const auto& store = *new FolderOverridesStore(appPreferences());
    return store;
}

std::shared_ptr<StoreBrowser> BrowserWindowController::makeStoreBrowser(const std::string& store)
{
    // Made once, whatever store is passed in, so browsers over different store files get the same
    // backup list.
    static const auto& backupList = *new BackupListProvider(StoreBrowser::urlBox(TMPreferences::filePath()));
    const auto browser = std::make_shared<StoreBrowser>(
        store, std::make_shared<LiveFileSystem>(), JournalPath::realPath(platform::folders::home()));
    browser->backupList = backupList;
    return browser;
}

std::shared_ptr<ChangeBrowsing> BrowserWindowController::makeSource()
{
    // Callers get a source either way, never null. Only a refused location is turned into an
    // UnavailableBrowser; other exceptions pass through.
    try {
        return makeStoreBrowser(
            StoreLocation::resolve(platform::invocation::arguments(), platform::invocation::environment()));
    } catch (const StoreLocation::Refused& refusal) {
        return std::make_shared<UnavailableBrowser>(refusal.what());
    }
}

std::shared_ptr<LiveVersionProvider> BrowserWindowController::makeVersionProvider(
    const std::shared_ptr<ChangeBrowsing>& source)
{
    // Null for an UnavailableBrowser. The provider is still made then, but without stored backups
    // from an index and without boundary states.
    const auto browser = std::dynamic_pointer_cast<StoreBrowser>(source);
    LiveVersionProvider::Inputs inputs;
    inputs.localSnapshots = std::make_shared<TMLocalSnapshots>(true);
    // Held weakly: the source holds the provider for its boundary states.
    const auto listed = [weakSource = std::weak_ptr(source)] {
        const auto held = weakSource.lock();
        return held ? StoreBrowser::listedBackups(*held, TMPreferences::filePath()) : std::nullopt;
    };
    // Keeps an unavailable list apart from an empty one: the first stays without a value, the
    // second gives no dates.
    inputs.listedBackups = [listed] {
        const std::optional<MergedBackupList> list = listed();
        return list ? std::optional(list->readableDates()) : std::nullopt;
    };
    // Takes the store's path by value, so it does not need the browser later. An index that yields
    // nothing counts as empty, and foreign dates are added in any case: two stored backups and one
    // foreign date give three points.
    inputs.storedBackups = [listed, store = browser ? std::optional(browser->url()) : std::nullopt] {
        auto points =
            (store ? ChangeIndexStore::peekBackups(*store) : std::nullopt).value_or(std::vector<BackupPoint>());
        // With a snapshot date of its own, another computer's backup is never read from a snapshot of this one.
        for (const platform::Time date : listed().value_or(MergedBackupList()).foreignDates())
            points.push_back({.date = date, .snapshotDate = date});
        return points;
    };
    // Calling useVersionReader marks the reader as used, which is what makes tearDown discard its
    // copies.
    const auto versions =
        std::make_shared<LiveVersionProvider>(useVersionReader(), std::move(inputs), sharedRestoreLedger());
    if (browser) {
        // The browser holds the provider strongly here, while the provider reaches the source
        // through a weak pointer. Making both strong would keep the pair alive for good.
        browser->setBoundaryStates([versions](const BrowseBackup& backup, const std::vector<std::string>& paths) {
            const auto states = versions->boundaryStates(paths, backup);
            return states ? std::optional(BackupStates(states->begin(), states->end())) : std::nullopt;
        });
    }
    return versions;
}

void BrowserWindowController::cleanUpEarlierRuns()
{
    constexpr double unmountTimeout = 60;
    // Every step here can block, and the first use of the ledger and the reader also creates them.
    sharedRestoreLedger()->cleanUp();
    // Uses sharedVersionReader on purpose: cleaning up is not a use, so a run that reads no
    // versions stays unmarked. It also starts this run's own session, whose root is passed below
    // to tell it from stale ones.
    const VersionCache& cache = sharedVersionReader()->cache();
    // The same two parents that makeVersionReader starts its session with; a folder added there
    // has to be cleaned here as well.
    for (const std::string& parent : {VersionCache::defaultParent(), VersionCache::linksParent()}) {
        LiveSnapshotMounter mounter(cache.mountRoot(), parent, unmountTimeout);
        VersionCache::removeStaleSessions(
            mounter, parent, cache.root(), VersionCache::isProcessAlive, platform::Time::now());
    }
}

} // namespace corvane
