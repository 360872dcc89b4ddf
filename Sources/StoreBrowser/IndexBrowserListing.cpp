/*
 * Builds the change list and, on request, one level of a group's rows. `changes` plans backups
 * from new to old until the row limit is passed; `backupGroups` then turns the plans into groups,
 * taking finished ones from `listings_` and dating the rest together. Groups of unknown backups
 * get their reasons last, and the pending group goes to the front. `level` bypasses the summaries
 * and reads just the requested folder from the index, or asks `pending_` if the header names no
 * backup.
 */
#include "Platform/Language/NameOrder.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/StoreBrowser/IndexBrowser.h"
#include "Sources/StoreBrowser/PathBackups.h"
#include "Sources/StoreBrowser/UnknownBackups.h"

#include <algorithm>

// The change list and the levels of its folder rows.

namespace corvane {
namespace {

void sortByName(std::vector<BrowseChange>& changes)
{
    platform::NameOrder().sort(changes, [](const BrowseChange& change) -> const std::string& { return change.path; });
}

/// The parts of the sources that lie at and below `folder`.
std::vector<IndexCoverage::Source> sourcesBelow(
    const std::optional<std::string>& folder, const std::vector<IndexCoverage::Source>& sources)
{
    std::vector<IndexCoverage::Source> narrowed;
    for (const IndexCoverage::Source& source : sources) {
        // For the folder /Users/me/Docs, a source under /Users/me/Docs/Old is kept as it is, one
        // under /Users/me or without a limit is narrowed to the folder, and one under /Library is
        // dropped.
        if (!folder || (source.under && JournalPath::isDescendant(*source.under, *folder)))
            narrowed.push_back(source);
        else if (!source.under || JournalPath::isDescendant(*folder, *source.under))
            narrowed.push_back({source.set, folder});
    }
    return narrowed;
}

} // namespace

ChangeListing IndexBrowser::changes(const ChangeQuery& query)
{
    if (query.filter == ChangeFilter::lastCopyAtRisk)
        return {};
    const BrowseBackupList list = inputs_.backupList();
    const Context context = cache_.context(query.overrides);
    const EntryKinds kinds = entryKinds(query);
    std::int64_t remaining = std::max<std::int64_t>(query.limit, 0);

    std::optional<IndexCoverage> coverage;
    IndexCoverage::Locations locations;
    PendingBrowser::SnapshotWaiter snapshot;
    ChangeListing listing;
    const std::vector<Plan> plans = reader_.consistently([&] {
        coverage = readCoverage(list);
        snapshot = pending_.startSnapshot(*coverage, query.overrides);
        locations = coverage->locations(query.location);
        std::vector<std::int64_t> keys = coverage->shownKeys(locations);
        // With 30 shown keys and `maxBackups` 10, the 10 newest are kept and `olderBackups` is 20.
        // A negative maximum counts as 0.
        const std::int64_t count = std::clamp<std::int64_t>(query.maxBackups, 0, std::ssize(keys));
        listing.olderBackups = std::ssize(keys) - count;
        keys.resize(static_cast<std::size_t>(count));

        // The list ends with the backup that exceeds the limit, at the latest: older ones are not read.
        std::vector<Plan> read;
        std::int64_t units = 0;
        // The comparison includes equality, so that a list that fills the limit exactly still
        // learns whether more follows. With a limit of 100 and 60, 40, 5 and 7 shown changes, the
        // third backup is read at 100 units and the fourth isn't. `backupGroups` then cuts the
        // third to 0 rows, which marks the list as truncated.
        for (auto key = keys.begin(); key != keys.end() && units <= remaining; ++key) {
            read.push_back(plan(coverage->browseBackup(*key, locations), locations, *coverage, kinds, context));
            units += read.back().summary->shownCount();
        }
        return read;
    });

    std::optional<ChangeGroup> notBackedUp = pending_.group(query, snapshot(), locations, context, remaining);
    std::vector<ChangeGroup> groups = backupGroups(plans, *coverage, locations, context.generation, remaining);
    // Checked before the pending group is inserted and the groups are folded, while the last
    // element is still the last backup read.
    const bool endsCut = !groups.empty() && groups.back().isCut;
    listing.isTruncated = endsCut || (notBackedUp && notBackedUp->isCut);
    // The number counts the backups beyond `maxBackups`. A list that ended at the row limit didn't
    // get that far, so it reports truncation instead.
    if (endsCut)
        listing.olderBackups = 0;
    if (notBackedUp)
        groups.insert(groups.begin(), std::move(*notBackedUp));
    listing.groups = ChangeGroup::foldUnindexed(std::move(groups));
    return listing;
}

/// The groups that fit into `remaining` rows; the last one may be cut. A backup that is known to have no changes has no
/// group.
std::vector<ChangeGroup> IndexBrowser::backupGroups(const std::vector<Plan>& plans, const IndexCoverage& coverage,
    const IndexCoverage::Locations& locations, std::int64_t generation, std::int64_t remaining)
{
    struct Draft {
        std::size_t position; // among the groups
        ListingCache::GroupKey key;
        BackupSummary::Values values;
        ChangeCounts hidden;
    };
    const std::int64_t epoch = listings_.coverageEpoch(coverage);
    PathBackups backups(coverage);
    std::vector<ChangeGroup> groups;
    std::vector<Draft> drafts;
    std::vector<BrowseChange> toTime;
    for (const auto& [backup, summaryKey, summary] : plans) {
        // An unreliable backup keeps its group even without changes, so that the list can show the
        // gap.
        if (isReliable(backup.trust) && summary->shown.empty() && summary->hidden.total() == 0)
            continue;
        // With 10 rows remaining and backups of 4 and 8 shown changes, the first takes 4, the
        // second is cut to 6 and the loop ends.
        const bool isCut = remaining < summary->shownCount();
        const std::int64_t taken = std::min(remaining, summary->shownCount());
        remaining -= taken;
        // The number of rows taken and the cut are part of the key, so a shortened group is never
        // reused where more rows fit.
        ListingCache::GroupKey key{summaryKey, generation, backup, taken, isCut};
        if (const ListingCache::SharedGroup kept = listings_.group(key, epoch)) {
            groups.push_back(*kept);
        } else {
            drafts.push_back({groups.size(), std::move(key), summary->values(taken, backups), summary->hidden});
            std::ranges::copy(drafts.back().values.changes, std::back_inserter(toTime));
            // An empty group holds the place, so cached and new groups stay in the order of the
            // backups; the draft remembers the position.
            groups.emplace_back();
        }
        if (isCut)
            break;
    }

    // Dating waits until the drafts are complete, so the journal is asked once and not once for
    // each group.
    const ChangeTimes times = changeTimes(toTime, coverage);
    for (auto& [position, key, values, hidden] : drafts) {
        // The reasons of an unknown backup and a missing time may change while the coverage stays the same.
        bool isFinal = key.backup.trust != BackupTrust::unknown;
        for (BrowseChange& change : values.changes) {
            times.apply(change);
            // One unsettled change keeps the whole group out of the cache, so the next request
            // builds it again and looks for the time once more.
            isFinal = isFinal && times.isSettled(change);
        }
        sortByName(values.changes);
        groups[position] = ChangeGroup(key.backup, key.backup.trust, std::move(values.changes),
            std::move(values.packages), HiddenSection(hidden), key.isCut);
        if (isFinal)
            listings_.store(key, std::make_shared<const ChangeGroup>(groups[position]), epoch);
    }
    // This follows the stores above, so the reasons are worked out anew for each listing.
    explainUnknownGroups(groups, coverage, locations);
    return groups;
}

void IndexBrowser::explainUnknownGroups(
    std::vector<ChangeGroup>& groups, const IndexCoverage& coverage, const IndexCoverage::Locations& locations)
{
    const auto isUnknown = [](const ChangeGroup& group) { return group.trust == BackupTrust::unknown; };
    // Returns before the backfill inputs and the journal are asked for, which most of the work
    // here depends on.
    if (std::ranges::none_of(groups, isUnknown))
        return;
    const UnknownBackups unknown(coverage, locations, inputs_.backfill(), inputs_.clock());
    const std::shared_ptr<JournalStore> journal = inputs_.journal();
    const auto isPruned = [&](std::uint64_t lower, std::uint64_t upper) {
        // Without a journal no range is reported as pruned.
        return journal && !journal->prunedRanges({lower, upper}).empty();
    };
    for (ChangeGroup& group : groups) {
        if (isUnknown(group))
            group.unknownReasons = unknown.reasons(newestBackup(group.header)->id, isPruned);
    }
}

ChangeLevel IndexBrowser::level(const ChangeGroup::Header& header, const ChangeQuery& query,
    const std::optional<std::string>& folder, std::int64_t limit, bool isHidden)
{
    if (query.filter == ChangeFilter::lastCopyAtRisk || std::holds_alternative<UnindexedBackups>(header))
        return {};
    const BrowseBackupList list = inputs_.backupList();
    const Context context = cache_.context(query.overrides);
    const auto arranged = [&](const std::vector<BrowseChange>& changes) {
        // The prefix depends on `isHidden`, which keeps the rows of the shown and the hidden tree
        // apart. A negative limit counts as 0.
        return ChangeArrangement::level(changes, folder, inputs_.homeDirectory, std::max<std::int64_t>(limit, 0),
            isHidden ? ChangeArrangement::hiddenPrefix : ChangeArrangement::shownPrefix);
    };

    std::optional<IndexCoverage> coverage;
    const auto* backup = std::get_if<BrowseBackup>(&header);
    // Unindexed backups were turned away above, so a header without a backup stands for the
    // pending changes.
    if (!backup) {
        try {
            coverage = reader_.coverage(list.keys(), BrowseDestinations::single());
        } catch (const platform::DatabaseError&) {
            // A failed index read gives an empty level here; in the branch for backups the error
            // isn't caught.
            return {};
        }
        return arranged(pending_.changesOfLevel(query, *coverage, context, folder, isHidden));
    }

    std::vector<IndexedChange> read = reader_.consistently([&] {
        coverage = readCoverage(list);
        const auto sources = coverage->sources(backup->id, coverage->locations(query.location));
        // The sources come from the same location as in the listing, so the level stays within
        // what its group covers. Only the reading is inside the callback; classifying happens
        // once, after a consistent result.
        return reader_.changes(sourcesBelow(folder, sources), entryKinds(query));
    });
    PathBackups backups(*coverage);
    std::vector<BrowseChange> changes;
    for (const IndexedChange& indexed : classifyAndMerge(std::move(read), context.classifier)) {
        // Visibility is known only after classification, so both halves are read and one is
        // dropped.
        if (indexed.change.isHidden() == isHidden)
            changes.push_back(indexed.shown(backups));
    }
    sortByName(changes);
    ChangeLevel level = arranged(changes);
    // Times are sought for the rows left after arranging, not for everything below the folder,
    // which keeps the journal query small.
    changeTimes(ChangeArrangement::flatten(level.rows), *coverage).apply(level.rows);
    return level;
}

} // namespace corvane
