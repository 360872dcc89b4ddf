/*
 * Brings the catalog's list of backups together with what the index store remembers of them. A
 * backup that has its event position now is written to the store; one without it is completed from
 * its stored record, if that has a position. Those that still lack one may get an estimate from
 * the store's samples and the local snapshots, and only such new estimates are written back.
 * Backups without a date are dropped first, because the code dereferences indexKey() for all the
 * others.
 */
#include "Sources/Indexer/ChangeIndexer.h"

#include "Sources/Backups/Ports/LocalSnapshotSource.h"
#include "Sources/Index/BoundaryEstimator.h"

#include <algorithm>
#include <exception>

namespace corvane {

namespace {

using BackupsByKey = std::map<std::int64_t, BackupPoint>;

constexpr std::string_view unknownRoot = "/unknown/"; // of backups that the index knows by their keys alone

BackupsByKey byKey(const std::vector<BackupPoint>& backups)
{
    BackupsByKey map;
    for (const BackupPoint& backup : backups) {
        // If two backups have the same key, emplace() keeps the first.
        if (backup.date)
            map.emplace(*backup.indexKey(), backup);
    }
    return map;
}

/// What the index remembers of a backup that can't be read now.
void complete(BackupPoint& backup, const BackupPoint& stored)
{
    // These three are overwritten unchecked. That is right only because the caller comes here when
    // the backup has no position of its own and the stored one has.
    backup.lastEventID = stored.lastEventID;
    backup.boundaryEstimate = stored.boundaryEstimate;
    backup.fsEventStoreUUID = stored.fsEventStoreUUID;
    // What the catalog could tell now wins over the stored value, which only fills gaps.
    if (!backup.volumeFolder)
        backup.volumeFolder = stored.volumeFolder;
    if (!backup.snapshotDate)
        backup.snapshotDate = stored.snapshotDate;
    if (backup.root.find(unknownRoot) != std::string::npos)
        backup.root = stored.root;
}

std::set<std::int64_t> keysWithoutPosition(const std::vector<BackupPoint>& backups)
{
    std::set<std::int64_t> keys;
    for (const BackupPoint& backup : backups) {
        if (!backup.lastEventID)
            keys.insert(*backup.indexKey());
    }
    return keys;
}

std::vector<platform::Time> snapshotDates(LocalSnapshotSource& source)
{
    try {
        return source.dates();
    } catch (const std::exception&) {
        return {}; // the samples alone may do
    }
}

/// Forgets what was read in backups that are no longer listed, unless a scope is about to refuse the list.
void pruneBackupReads(ChangeIndexStore& store, const std::vector<BackupPoint>& backups)
{
    ChangeIndexer::Keys listed;
    for (const BackupPoint& backup : backups)
        listed.push_back(*backup.indexKey());
    // Sets are grouped because refusal() judges the list against one scope's sets at a time. A
    // single refusing scope is enough to keep everything.
    std::map<std::string, std::vector<ChangeSetRecord>> setsOfScopes;
    for (ChangeSetRecord& set : store.allChangeSets())
        setsOfScopes[set.scope].push_back(std::move(set));
    const bool isRefused = std::ranges::any_of(
        setsOfScopes, [&](const auto& scope) { return ChangeIndexer::refusal(scope.second, listed).has_value(); });
    // An empty list would make all backups look unlisted, so it prunes nothing.
    if (!listed.empty() && !isRefused)
        store.pruneBackupReads({listed.begin(), listed.end()});
}

} // namespace

std::vector<BackupPoint> ChangeIndexer::recordBackupList(BackupCatalog& catalog, LocalSnapshotSource* localSnapshots)
{
    // Read before the loop below writes to the store, so `stored` is the state from before this
    // call.
    const BackupsByKey stored = byKey(store->checkedBackups());
    std::vector<BackupPoint> backups = catalog.list();
    std::erase_if(backups, [](const BackupPoint& backup) { return !backup.date; });
    for (BackupPoint& backup : backups) {
        const auto known = stored.find(*backup.indexKey());
        if (backup.lastEventID)
            store->upsertBackups(*backup.indexKey(), backup);
        else if (known != stored.end() && known->second.lastEventID)
            complete(backup, known->second);
    }
    // Ascending keys; backups with equal keys stay in the catalog's order.
    std::ranges::stable_sort(backups, {}, &BackupPoint::indexKey);
    if (!store->checkTagTables(platform::Time::now()))
        pruneBackupReads(*store, backups);

    // Taken after positions were recalled from the store and before the estimate fills in others.
    // The keys thus tell new estimates from positions that were known already, which must not be
    // written again.
    const std::set<std::int64_t> missing = keysWithoutPosition(backups);
    if (!localSnapshots || missing.empty())
        return backups;
    backups = BoundaryEstimator::estimate(std::move(backups), *store, snapshotDates(*localSnapshots), currentStoreUUID);
    for (const BackupPoint& backup : backups) {
        if (backup.boundaryEstimate && backup.lastEventID && missing.contains(*backup.indexKey()))
            store->upsertBackups(*backup.indexKey(), backup);
    }
    return backups;
}

} // namespace corvane
