/*
 * Passes browsing requests on to one `IndexBrowser`, which the first request opens, and supplies
 * it with the journal, the backup dates and other outside facts. `browserInputs` wires these up
 * once, so plain settings such as `clock` or `backupList` have to be in place before that request.
 * The three callbacks with setters are looked up at each call instead and may change at any time.
 * The last part holds the standard providers, which read the Time Machine preferences, mounted
 * backups and placeholders.
 */
#include "Sources/StoreBrowser/StoreBrowser.h"

#include "Platform/Foundation/Files.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/BoundedWork.h"
#include "Sources/Base/Locked.h"
#include "Sources/StoreBrowser/IndexBrowser.h"

#include <algorithm>

namespace corvane {

/// A callback is copied under its lock and called after it.
struct StoreBrowser::Callbacks {
    Locked<BoundaryStatesProvider> boundaryStates;
    Locked<std::function<void()>> factsAnswered;
    Locked<BackfillProvider> backfill;
};

StoreBrowser::StoreBrowser(std::string url, std::shared_ptr<FileSystemProbe> fileSystem, std::string homeDirectory,
    BackupDatesProvider backupDates)
    : url_(std::move(url)),
      fileSystem_(std::move(fileSystem)),
      homeDirectory_(std::move(homeDirectory)),
      backupDates_(std::move(backupDates)),
      callbacks_(std::make_shared<Callbacks>())
{}

StoreBrowser::~StoreBrowser() = default;

void StoreBrowser::setBoundaryStates(BoundaryStatesProvider provider)
{
    callbacks_->boundaryStates.setValue(std::move(provider));
}

void StoreBrowser::setFactsAnswered(std::function<void()> callback)
{
    callbacks_->factsAnswered.setValue(std::move(callback));
}

void StoreBrowser::setBackfill(BackfillProvider provider) { callbacks_->backfill.setValue(std::move(provider)); }

// MARK: Opening

IndexBrowser& StoreBrowser::openedBrowser()
{
    // Held while the index is opened, so that two first requests can't open it twice. If opening
    // throws, `opened_` stays empty and the next request tries again.
    const std::lock_guard guard(lock_);
    if (!opened_)
        opened_ = std::make_unique<IndexBrowser>(browserInputs(ChangeIndexStore::openReadOnly(url_)));
    return *opened_;
}

BrowserInputs StoreBrowser::browserInputs(std::shared_ptr<ChangeIndexStore> store)
{
    BrowserInputs inputs;
    inputs.store = store;
    // Uses this object directly, so unlike the callbacks below it must not be called once the
    // object is gone.
    inputs.journal = [this] { return journalStore(); };
    inputs.fileSystem = fileSystem_;
    inputs.homeDirectory = homeDirectory_;
    inputs.mountedBackup = mountedBackup;
    inputs.placeholders = [provider = placeholders] { return provider ? provider() : std::nullopt; };
    inputs.clock = clock;
    inputs.maxPendingPaths = maxPendingPaths;
    inputs.waitsForFacts = pendingFactsInline;

    if (backupList) {
        // The captured `store` keeps the index open for as long as this input exists.
        inputs.backupList = [provider = backupList, store]() -> BrowseBackupList {
            const std::optional<MergedBackupList> list = provider(store.get());
            if (!list)
                return {};
            return {MergedBackupList::dates(list->points), BrowseDestinations::fromList(*list), list->foreignDates()};
        };
    } else {
        // Without a merged list there are only dates and a number: 2 destinations set the flag for
        // several, 1 or 0 don't. `destinations` must be callable, while `dates` may be empty.
        inputs.backupList = [dates = backupDates_, destinations = destinationsWithBackups]() -> BrowseBackupList {
            const std::int64_t count = destinations();
            return {dates ? dates() : std::vector<platform::Time>(), {count > 1, count, {}}, {}};
        };
    }

    // Gives the callback that is set at the time of the call; an empty one when this object is gone.
    const auto current = [weak = std::weak_ptr(callbacks_)](auto member) {
        const std::shared_ptr<Callbacks> callbacks = weak.lock();
        // `value()` gives a copy, so no lock is held while the callback runs, and it may call a
        // setter itself. `nullptr` becomes an empty function, which the callers below test for.
        return callbacks ? ((*callbacks).*member).value() : nullptr;
    };
    inputs.backfill = [current] {
        const BackfillProvider provider = current(&Callbacks::backfill);
        return provider ? provider() : std::nullopt;
    };
    inputs.boundaryStates = [current](const BrowseBackup& backup, const std::vector<std::string>& paths) {
        const BoundaryStatesProvider provider = current(&Callbacks::boundaryStates);
        return provider ? provider(backup, paths) : std::nullopt;
    };
    inputs.factsAnswered = [current] {
        if (const std::function<void()> callback = current(&Callbacks::factsAnswered))
            callback();
    };
    return inputs;
}

// Null while the journal can't be opened, so callers have to test it. With a lock of its own, it
// doesn't wait for requests that hold `lock_` to open the index.
std::shared_ptr<JournalStore> StoreBrowser::journalStore()
{
    const std::lock_guard guard(journalLock_);
    try {
        if (!journal_)
            journal_ = JournalStore::openReadOnly(url_);
    } catch (const std::runtime_error&) {
        // The next use tries again.
    }
    return journal_;
}

// MARK: Requests

std::vector<BrowseLocation> StoreBrowser::locations() { return openedBrowser().locations(); }

std::vector<BrowseBackup> StoreBrowser::backups(const std::optional<std::string>& location)
{
    return openedBrowser().backups(location);
}

ChangeListing StoreBrowser::changes(const ChangeQuery& query) { return openedBrowser().changes(query); }

// Differs from `level` in the last flag, which asks for hidden changes, and in that `folder` may
// be left out.
ChangeLevel StoreBrowser::hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery& query,
    const std::optional<std::string>& folder, std::int64_t limit)
{
    return openedBrowser().level(header, query, folder, limit, true);
}

ChangeLevel StoreBrowser::level(
    const ChangeGroup::Header& header, const ChangeQuery& query, const std::string& folder, std::int64_t limit)
{
    return openedBrowser().level(header, query, folder, limit, false);
}

SearchListing StoreBrowser::search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides,
    std::optional<std::int64_t> hiddenLimit)
{
    return openedBrowser().search(text, limit, overrides, hiddenLimit);
}

FileHistory StoreBrowser::history(const std::string& path, const std::vector<BackupObservation>& observations)
{
    return openedBrowser().history(path, observations);
}

Glance StoreBrowser::glance(const GlanceQuery& query) { return openedBrowser().glance(query); }

RiskListing StoreBrowser::lastCopyAtRisk(const RiskQuery& query) { return openedBrowser().lastCopyAtRisk(query); }

std::optional<OlderChangesTarget> StoreBrowser::olderChanges(platform::Time before, const FolderOverrides& overrides)
{
    return openedBrowser().olderChanges(before, overrides);
}

// Works without the index. Each call makes a new `FinderVisibility`, so nothing that one learns is
// shared between classifiers.
ChangeClassifier StoreBrowser::classifier(const FolderOverrides& overrides)
{
    return {homeDirectory_, overrides, std::make_shared<FinderVisibility>(homeDirectory_, fileSystem_)};
}

std::optional<PendingSummary> StoreBrowser::pendingSummary(const FolderOverrides& overrides)
{
    return openedBrowser().pendingSummary(overrides);
}

// Asks the provider anew at each call, and opens the index if no request has done so yet.
std::optional<MergedBackupList> StoreBrowser::currentBackupList()
{
    if (!backupList)
        return std::nullopt;
    ChangeIndexStore* store = nullptr;
    try {
        store = &openedBrowser().store();
    } catch (const std::runtime_error&) {
        // The list is then built without the destination tags.
    }
    return backupList(store);
}

// Doesn't open the index just to count: before the first request the answer is 0.
std::int64_t StoreBrowser::visibilityResets()
{
    const std::lock_guard guard(lock_);
    return opened_ ? opened_->visibilityResets() : 0;
}

// MARK: Standard providers

BackupListProvider StoreBrowser::urlBox(std::string preferencesPath)
{
    return [path = std::move(preferencesPath)](ChangeIndexStore* index) -> std::optional<MergedBackupList> {
        try {
            return MergedBackupList::fromPreferencesFile(path, index, platform::Time::now(), true);
        } catch (const std::runtime_error&) {
            // `browserInputs` turns this into an empty backup list.
            return std::nullopt;
        }
    };
}

std::optional<BackupPoint> StoreBrowser::defaultMountedBackup(
    platform::Time date, const std::optional<std::string>& storeUUID)
{
    constexpr double longestWait = 2;
    using Backup = std::pair<platform::Time, std::optional<std::string>>;
    // Shared by all callers and never deleted, so no destructor runs at exit while a search may
    // still be waiting for a disk.
    static auto& reader = *new BoundedWork<Backup, std::optional<BackupPoint>>(
        "Newest backup", [](const Backup& backup) { return MountedBackups::find(backup.first, backup.second); });
    // Two kinds of nothing become one here: no answer within 2 seconds, and an answer that no
    // backup was found.
    const std::optional<BackupPoint> point = reader.run({date, storeUUID}, longestWait).value_or(std::nullopt);
    return point && point->date == date ? point : std::nullopt; // the run may have been another caller's
}

std::optional<PlaceholderScan::Result> StoreBrowser::defaultPlaceholders()
{
    const platform::Time now = platform::Time::now();
    return PlaceholderScan::Cache::shared().result(PlaceholderScan::roots(platform::folders::home()), now,
        PlaceholderScan::maxAge, [now](const std::vector<std::string>& roots) {
            return PlaceholderScan::scan(roots, PlaceholderScan::defaultLimit, now);
        });
}

std::int64_t StoreBrowser::defaultDestinationsWithBackups()
{
    try {
        return std::ranges::count_if(TMPreferences::parse(platform::files::read(TMPreferences::filePath())),
            [](const TMDestination& destination) { return !destination.backupDates.empty(); });
    } catch (const std::runtime_error&) {
        // Unreadable preferences count as a single destination, so they never suggest several.
        return 1;
    }
}

// The cast gives null for any other kind of source. That source, like a `StoreBrowser` without a
// provider, gets the list from the preferences alone, with no index. A provider that answers
// nothing is not replaced this way.
std::optional<MergedBackupList> StoreBrowser::listedBackups(ChangeBrowsing& source, const std::string& preferencesPath)
{
    auto* const browser = dynamic_cast<StoreBrowser*>(&source);
    return browser && browser->backupList ? browser->currentBackupList() : urlBox(preferencesPath)(nullptr);
}

} // namespace corvane
