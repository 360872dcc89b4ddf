/*
 * Dates listed changes by the last journal event of their path within the event window of their
 * change set. The constructor does the whole lookup: it leaves out changes that have no window in
 * the journal's event store, asks the cache, sends the misses to the journal in one batch and
 * sorts the results into `times_` and `untimed_`. The `apply` overloads then write the found times
 * into changes, rows or glance items without another lookup.
 */
#include "Sources/StoreBrowser/ChangeTimes.h"

#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/StoreBrowser/IndexCoverage.h"
#include "Sources/StoreBrowser/TimeCache.h"

#include <set>

namespace corvane {
namespace {

/// The backups whose event IDs belong to another event store than the journal's.
std::set<std::int64_t> backupsOfOtherEventStores(ChangeIndexStore& store, const std::optional<std::string>& storeUUID)
{
    std::set<std::int64_t> keys;
    for (const BackupPoint& backup : store.readBackups()) {
        // An indexed backup that records no event store is not counted as foreign. If the journal
        // has no UUID itself, each indexed backup that records one is foreign, because a filled
        // optional differs from an empty one.
        if (backup.indexKey() && backup.fsEventStoreUUID && backup.fsEventStoreUUID != storeUUID)
            keys.insert(*backup.indexKey());
    }
    return keys;
}

/// The answers that are final. A replayed event beyond the newest sample is left out: a later sample may date it.
TimeCache::Times readTimes(
    const std::vector<JournalStore::EventLookup>& lookups, JournalStore& journal, const EventTimeMap& clock)
{
    JournalStore::LastEvents events;
    try {
        events = journal.lastEvents(lookups);
    } catch (const platform::DatabaseError&) {
        // With an empty result nothing reaches the cache, so a later request asks the journal
        // again; until then these changes count as untimed.
        return {};
    }
    TimeCache::Times found;
    for (const JournalStore::EventLookup& lookup : lookups) {
        const auto event = events.find(lookup);
        // That the window has no event is an answer too, kept as an empty time. If the newest
        // sample is at event 500, an event 480 that the clock can't date is also kept as empty,
        // while an undatable event 520 is left out and looked up again next time.
        if (event == events.end())
            found.emplace(lookup, std::nullopt);
        else if (const auto time = clock.changeTime(event->second);
                 time || event->second.eventID <= clock.newestEventID())
            found.emplace(lookup, time);
    }
    return found;
}

} // namespace

ChangeTimes::ChangeTimes(const std::vector<BrowseChange>& changes, const IndexCoverage& coverage,
    ChangeIndexStore& store, JournalStore* journal, TimeCache& cache)
{
    if (!journal) {
        // Marking them as untimed makes `isSettled` false, so a group built without the journal
        // isn't stored as final.
        for (const BrowseChange& change : changes)
            untimed_.insert(change.id());
    }
    if (!journal || changes.empty())
        return;

    const std::optional<std::string> storeUUID = journal->metaValue(JournalMeta::storeUUIDKey);
    const std::set<std::int64_t> foreign = backupsOfOtherEventStores(store, storeUUID);
    std::vector<std::string> ids;
    std::vector<JournalStore::EventLookup> lookups; // of `ids`
    for (const BrowseChange& change : changes) {
        // A change skipped here enters neither container, which is what makes `isSettled` true for
        // it.
        if (!change.backupID || foreign.contains(*change.backupID))
            continue;
        if (const std::optional<EventRange> window = coverage.journalWindow(change.path, *change.backupID)) {
            // Both vectors grow together: the last loop pairs them by index.
            ids.push_back(change.id());
            lookups.push_back({change.path, *window});
        }
    }

    TimeCache::Times known = cache.times(lookups);
    std::vector<JournalStore::EventLookup> misses;
    for (const JournalStore::EventLookup& lookup : lookups) {
        if (!known.contains(lookup))
            misses.push_back(lookup);
    }
    if (!misses.empty()) {
        TimeCache::Times found = readTimes(misses, *journal, *cache.timeMap(storeUUID, coverage.sampleFloor()));
        cache.remember(found);
        known.merge(found);
    }

    for (std::size_t index = 0; index < ids.size(); ++index) {
        // A lookup missing from `known` and one with an empty time both leave the change untimed.
        if (const auto time = known.find(lookups[index]); time != known.end() && time->second)
            times_.emplace(std::move(ids[index]), *time->second);
        else
            untimed_.insert(std::move(ids[index]));
    }
}

void ChangeTimes::apply(BrowseChange& change) const
{
    if (const auto time = times_.find(change.id()); time != times_.end()) {
        change.changedAt = time->second.date;
        change.changedAtIsApproximate = time->second.isApproximate;
    }
}

void ChangeTimes::apply(std::vector<ChangeListRow>& rows) const
{
    for (ChangeListRow& row : rows) {
        if (FolderRow* folder = row.folder()) {
            apply(folder->rows);
        } else {
            BrowseChange change = *row.change();
            apply(change);
            row = std::move(change);
        }
    }
}

void ChangeTimes::apply(std::vector<GlanceItem>& items) const
{
    for (GlanceItem& item : items) {
        apply(item.change);
        apply(item.members);
    }
}

} // namespace corvane
