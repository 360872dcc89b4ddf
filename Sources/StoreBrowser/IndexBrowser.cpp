/*
 * Answers the smaller requests of the browser and holds the steps that the larger ones share. A
 * request takes the list of backups and, if it classifies changes, a `Context`; it then reads an
 * `IndexCoverage`, which tells what the index knows about those backups. `plan` turns one backup
 * into a classified summary, from the cache where possible, and `changeTimes` dates the changes
 * afterwards. The caches are the state that requests share.
 */
#include "Sources/StoreBrowser/IndexBrowser.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/StoreBrowser/IndexHistory.h"
#include "Sources/StoreBrowser/JournalFacts.h"
#include "Sources/StoreBrowser/PathBackups.h"

#include <algorithm>
#include <iterator>

namespace corvane {

// The initializers read `inputs_`, not the parameter, which has been moved from by then. This
// relies on `inputs_` being declared before the other members.
IndexBrowser::IndexBrowser(BrowserInputs inputs)
    : inputs_(std::move(inputs)),
      reader_(inputs_.store),
      cache_(std::make_shared<FinderVisibility>(inputs_.homeDirectory, inputs_.fileSystem)),
      times_(inputs_.store, inputs_.clock),
      pending_(inputs_, times_)
{}

// MARK: What the requests share

EntryKinds IndexBrowser::entryKinds(const ChangeQuery& query)
{
    using Change = ChangeEntry::Change;
    // This comes before the metadata check: a query for deleted items reads removals alone, even
    // if it includes metadata. The empty optional below sets no limit on the kinds.
    if (query.filter == ChangeFilter::deleted)
        return std::set{Change::removed};
    if (query.includeMetadata)
        return std::nullopt;
    return std::set{Change::added, Change::removed, Change::modified};
}

IndexCoverage IndexBrowser::readCoverage(const BrowseBackupList& list) const
{
    return reader_.coverage(list.keys(), list.destinations);
}

IndexBrowser::Plan IndexBrowser::plan(BrowseBackup backup, const IndexCoverage::Locations& locations,
    const IndexCoverage& coverage, const EntryKinds& kinds, const Context& context)
{
    // Requests call `plan` once for each backup, so a cancelled one stops before the next backup
    // is read.
    BlockingWork::checkCancellation();
    const std::vector<IndexCoverage::Source> sources = coverage.sources(backup.id, locations);
    auto key = ClassificationCache::SummaryKey::of(backup.id, sources, kinds);
    ClassificationCache::SharedSummary summary = cache_.cachedSummary(key, context.generation);
    if (!summary) {
        summary = std::make_shared<const BackupSummary>(
            BackupSummary::of(classifyAndMerge(reader_.changes(sources, kinds), context.classifier)));
        // If another request has started a new generation meanwhile, this store does nothing, but
        // the caller still gets its summary, classified with its own context.
        cache_.store(summary, key, context.generation);
    }
    return {std::move(backup), std::move(key), std::move(summary)};
}

ChangeTimes IndexBrowser::changeTimes(const std::vector<BrowseChange>& changes, const IndexCoverage& coverage)
{
    // The temporary pointer from `journal()` lives until the constructor has returned, and
    // `ChangeTimes` keeps no reference to the journal.
    return {changes, coverage, store(), inputs_.journal().get(), times_};
}

// MARK: Small requests

std::vector<BrowseLocation> IndexBrowser::locations()
{
    const IndexCoverage coverage = readCoverage({});
    std::vector<BrowseLocation> locations;
    for (const std::string& scope : coverage.scopes())
        locations.push_back(BrowseLocation::named(scope, inputs_.homeDirectory));
    return locations;
}

std::vector<BrowseBackup> IndexBrowser::backups(const std::optional<std::string>& location)
{
    const IndexCoverage coverage = readCoverage(inputs_.backupList());
    const IndexCoverage::Locations locations = coverage.locations(location);
    std::vector<BrowseBackup> backups;
    for (const std::int64_t key : coverage.shownKeys(locations))
        backups.push_back(coverage.browseBackup(key, locations));
    return backups;
}

FileHistory IndexBrowser::history(const std::string& path, const std::vector<BackupObservation>& observations)
{
    const BrowseBackupList list = inputs_.backupList();
    BrowseBackupList withForeign = list; // and the other computers' backups that the user looked into
    std::ranges::copy_if(list.foreignDates, std::back_inserter(withForeign.dates), [&](platform::Time date) {
        // Another computer's backup joins only if the caller has an observation of it. With 5 own
        // dates and 2 foreign ones, of which one was observed, `withForeign` has 6.
        return std::ranges::count(observations, epochKey(date), &BackupObservation::backupKey) > 0;
    });
    const bool isPackage =
        isPackageExtension(platform::paths::lastComponent(path)) || inputs_.fileSystem->isPackage(path);
    std::optional<IndexCoverage> coverage;
    FileHistory history;
    {
        // One read spans both coverages and the history, so they describe the same state of the
        // index. It ends with this block, before the live file and the journal are looked at.
        const auto reading = store().read();
        coverage = readCoverage(list);
        std::optional<IndexCoverage> shown;
        // Foreign backups count for the versions shown, but `coverage` stays without them, as the
        // journal facts below are about this computer's own backups.
        if (withForeign.dates.size() > list.dates.size())
            shown = readCoverage(withForeign);
        PathBackups backups(shown ? *shown : *coverage);
        history = IndexHistory::read(store(), backups, path, isPackage, observations).history;
    }
    addLiveState(history, inputs_.fileSystem->lookup(path));
    history.severalDestinations = list.destinations.count > 1;

    const auto facts = JournalFacts::forPath(path, inputs_.homeDirectory, *coverage, store(), inputs_.journal());
    // Without journal facts the history is returned with its versions and live state, but without
    // the changes since the last backup.
    if (!facts)
        return history;
    history.changedSinceLastBackup = facts->changedSinceLastBackup(isPackage);
    // A pending deletion needs a file that is missing now and a last version that is still open.
    // It is marked even if no time was found for it.
    if (history.onThisMac.kind() == FileLookup::Kind::missing && !history.versions.empty() &&
        !history.versions.back().end) {
        const auto [time, certainty] = facts->pendingDeletion(*inputs_.fileSystem, times_);
        history.markPendingDeletion(
            time ? std::optional(time->date) : std::nullopt, time && time->isApproximate, certainty);
    }
    return history;
}

std::optional<OlderChangesTarget> IndexBrowser::olderChanges(platform::Time before, const FolderOverrides& overrides)
{
    const BrowseBackupList list = inputs_.backupList();
    const Context context = cache_.context(overrides);
    const EntryKinds kinds = entryKinds({});
    return reader_.consistently([&]() -> std::optional<OlderChangesTarget> {
        const IndexCoverage coverage = readCoverage(list);
        // The target is created inside the callback, so a repeated read starts counting from zero.
        OlderChangesTarget target;
        // Goes from the newest backup to older ones. If A has 3 shown changes and isn't older than
        // `before`, B is unknown and C is older with 2 shown changes, the result is C with
        // `backupsThrough` 3 and `shownBefore` 3: B counts as a backup but adds no rows.
        for (const std::int64_t key : coverage.shownKeys(coverage.scopes())) {
            ++target.backupsThrough;
            target.backup = coverage.browseBackup(key, coverage.scopes());
            if (target.backup.trust == BackupTrust::unknown)
                continue;
            const auto summary = plan(target.backup, coverage.scopes(), coverage, kinds, context).summary;
            // Hidden changes alone are enough to make a backup the target. Newer backups are
            // planned too, because their rows go into `shownBefore`.
            if (target.backup.date < before && summary->shownCount() + summary->hidden.total() > 0)
                return target;
            target.shownBefore += summary->shownCount();
        }
        return std::nullopt;
    });
}

std::optional<PendingSummary> IndexBrowser::pendingSummary(const FolderOverrides& overrides)
{
    const Context context = cache_.context(overrides);
    const IndexCoverage coverage = reader_.coverage(inputs_.backupList().keys(), BrowseDestinations::single());
    const auto counts = pending_.counts(pending_.snapshot(coverage, overrides, false), coverage, context);
    if (!counts)
        return std::nullopt;
    // The keys are in ascending order, so the last one is the newest backup, the one that the
    // pending changes are counted against.
    return PendingSummary{coverage.browseBackup(coverage.allKeys().back(), coverage.scopes()).date, *counts};
}

} // namespace corvane
