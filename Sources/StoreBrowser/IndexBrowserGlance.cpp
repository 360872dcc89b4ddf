/*
 * Builds the glance from the backups of a time window, the live file system and the pending
 * changes. Under a consistent read, `glance` picks the window and classifies its known backups;
 * with that read finished, it lets `GlanceBuilder` form the items, dates them, waits for the
 * pending snapshot and explains the unknown backups.
 */
#include "Sources/Browse/Glance/GlanceBuilder.h"
#include "Sources/StoreBrowser/IndexBrowser.h"
#include "Sources/StoreBrowser/PathBackups.h"
#include "Sources/StoreBrowser/UnknownBackups.h"

#include <algorithm>

// At a Glance.

namespace corvane {
namespace {

void fillGlanceInput(GlanceBackupInput& input, const BackupSummary& summary, PathBackups& backups)
{
    // The limit is the full shown count, so nothing is cut. The summary's own changes come
    // separately and are appended, so that the builder sees one list.
    BackupSummary::Values values = summary.values(summary.shownCount(), backups);
    input.shown = std::move(values.changes);
    std::ranges::move(values.ownChanges, std::back_inserter(input.shown));
    input.packages = std::move(values.packages);
    input.hidden = summary.hidden.total();
}

} // namespace

Glance IndexBrowser::glance(const GlanceQuery& query)
{
    const BrowseBackupList list = inputs_.backupList();
    const Context context = cache_.context(query.overrides);
    const EntryKinds kinds = entryKinds({});

    std::optional<IndexCoverage> coverage;
    PendingBrowser::SnapshotWaiter snapshot;
    std::vector<BrowseBackup> backups; // newest first
    GlanceWindow window;
    const std::vector<GlanceBackupInput> windowBackups = reader_.consistently([&] {
        coverage = readCoverage(list);
        // Started here but awaited only after the items are built, so the snapshot can progress
        // meanwhile.
        snapshot = pending_.startSnapshot(*coverage, query.overrides);
        // The callback may run again. `coverage`, `snapshot` and `window` are overwritten, but
        // this vector would otherwise list each backup twice.
        backups.clear();
        for (auto key = coverage->allKeys().rbegin(); key != coverage->allKeys().rend(); ++key)
            backups.push_back(coverage->browseBackup(*key, coverage->scopes()));
        window = GlanceBuilder::window(backups, query);

        std::vector<GlanceBackupInput> read = GlanceBuilder::windowBackups(backups, window.since);
        PathBackups pathBackups(*coverage);
        for (GlanceBackupInput& input : read) {
            // An unknown backup stays in the window without changes, so that it can still be
            // reported as unknown below.
            if (input.backup.trust != BackupTrust::unknown)
                fillGlanceInput(
                    input, *plan(input.backup, coverage->scopes(), *coverage, kinds, context).summary, pathBackups);
        }
        return read;
    });

    FileSystemProbe& files = *inputs_.fileSystem;
    // The callbacks look at the live disk, which is why this happens outside the consistent read.
    // Without backups, the builder gets no newest one.
    Glance glance = GlanceBuilder::build(
        query, window, windowBackups, backups.empty() ? std::nullopt : std::optional(backups.front()),
        inputs_.homeDirectory,
        [&](const std::string& path, bool isFolder) { return context.classifier.isHidden(path, isFolder); },
        [&](const std::string& path) { return files.lookup(path); },
        [&](const std::string& folder) { return GlanceBuilder::markerEntriesMatch(folder, files); });
    timeGlance(glance, *coverage);
    glance.pending = pending_.counts(snapshot(), *coverage, context);
    // Searches the whole list, not just the window, for a known backup before its start.
    glance.olderKnownBackup = GlanceBuilder::lastKnownBackupBefore(backups, window.since);

    const UnknownBackups unknown(*coverage, coverage->scopes(), inputs_.backfill(), query.now);
    // The two checks are independent, so a backup can end up in both sets.
    for (const BrowseBackup& backup : glance.unknownBackups()) {
        if (unknown.waitsForSingleDestination(backup.id))
            glance.unknownWithSeveralDestinations.insert(backup.id);
        if (unknown.fillsInByItself(backup.id))
            glance.fillsInByItself.insert(backup.id);
    }
    return glance;
}

void IndexBrowser::timeGlance(Glance& glance, const IndexCoverage& coverage)
{
    std::vector<BrowseChange> changes;
    for (const GlanceItem* item : glance.allItems())
        changes.push_back(item->change);
    // One `ChangeTimes` for both sections lets the journal answer in a single batch. The sections
    // are copied, dated and then put back together.
    const ChangeTimes times = changeTimes(changes, coverage);
    GlanceSection deleted = glance.deleted();
    GlanceSection changed = glance.changed();
    times.apply(deleted.items);
    times.apply(changed.items);
    glance.setSections(std::move(deleted), std::move(changed));
}

} // namespace corvane
