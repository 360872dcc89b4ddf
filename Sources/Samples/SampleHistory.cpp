/*
 * Derives the present state and the backup history of a path from its change records alone.
 * `sampleHistory` walks the backups from oldest to newest, turns the records of each into one net
 * change, and lets PresenceTimeline make versions from these facts. Changes that no backup holds
 * yet are applied afterwards, and `sampleLookup` adds the item as it is now.
 */
#include "Sources/Samples/SampleHistory.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/PresenceTimeline.h"

#include <algorithm>
#include <iterator>

namespace corvane {
namespace {

using PathRecords = std::vector<const SampleRecord*>; // oldest first

// The newest record decides, and a path without records counts as a file.
ItemState itemState(const PathRecords& records)
{
    return !records.empty() && records.back()->isFolder ? ItemState::directory : ItemState::file;
}

// The list is taken by value because it is filtered in place. The order is kept, and a key of
// nullopt selects the changes that are not backed up yet.
PathRecords recordsInBackup(PathRecords records, std::optional<std::int64_t> key)
{
    std::erase_if(records, [&](const SampleRecord* record) { return record->backupKey != key; });
    return records;
}

bool isAddition(const SampleRecord* record) { return record->kind == BrowseChange::Kind::added; }

/// The net effect of the records of one backup, which must not cancel each other out.
PresenceTimeline::Facts::Own netChange(const PathRecords& records, ItemState state)
{
    using Change = ChangeEntry::Change;
    PresenceTimeline::Facts::Own own;
    // The oldest record decides on an addition: a file added and then modified before the same
    // backup is simply new in it. If no case applies, `change` keeps its default.
    if (isAddition(records.front()))
        own.change = Change::added;
    else if (records.back()->isDeletion())
        own.change = Change::removed;
    else if (std::ranges::all_of(records, [](auto* record) { return record->kind == BrowseChange::Kind::metadata; }))
        own.change = Change::metadata;
    own.older = own.change == Change::added ? ItemState::absent : state;
    own.newer = own.change == Change::removed ? ItemState::absent : state;
    own.certainty = records.back()->certainty;
    // The records run from oldest to newest, so the first known origin wins.
    for (const SampleRecord* record : records) {
        if (!own.movedFrom)
            own.movedFrom = record->movedFrom;
    }
    return own;
}

} // namespace

FileLookup sampleLookup(const SampleData& data, const std::string& path)
{
    const PathRecords records = data.recordsOf(path);
    FileStat stat;
    // Placeholders come first because the itinerary's newest record is a deletion, although the
    // item is still there without its content. For the same reason the date comes from the oldest
    // record.
    if (data.placeholders.contains(path)) {
        stat.size = 1'240'000;
        stat.mtime = records.empty() ? data.now : records.front()->changedAt;
        stat.isDataless = true;
        return FileLookup::found(stat);
    }
    if (records.empty() || records.back()->isDeletion())
        return FileLookup::missing();
    stat.state = itemState(records);
    // Folders and files without a listed size get 0.
    stat.size = data.liveSizes.contains(path) ? data.liveSizes.at(path) : 0;
    stat.mtime = records.back()->changedAt;
    return FileLookup::found(stat);
}

FileHistory sampleHistory(
    const SampleData& data, const std::string& path, const std::vector<BackupObservation>& observations)
{
    // Locations can be nested: "Documents/notes.md" lies in both the home folder and Documents,
    // and the trust of both is combined.
    std::vector<std::string> scopes;
    std::ranges::copy_if(data.locationPaths, std::back_inserter(scopes),
        [&](const std::string& location) { return JournalPath::isDescendant(path, location); });
    // The key must be that of a sample backup, because the search result is dereferenced directly.
    const auto backupForKey = [&](std::int64_t key) {
        return BrowseBackup::forKey(key, std::ranges::find(data.backups, key, &SampleBackup::key)->trustIn(scopes));
    };
    const PathRecords records = data.recordsOf(path);

    std::vector<PresenceTimeline::Facts> timeline;
    std::optional<std::int64_t> olderKey;
    std::optional<BrowseBackup> indexStart;
    bool livedBetweenBackups = false;
    // The loop step stores the key just handled before moving on, so `olderKey` also advances when
    // the body leaves through `continue`.
    for (auto backup = data.backups.rbegin(); backup != data.backups.rend(); olderKey = (backup++)->key) {
        PresenceTimeline::Facts& facts = timeline.emplace_back();
        facts.key = backup->key;
        facts.trust = backup->trustIn(scopes);
        for (const BackupObservation& observation : observations) {
            if (observation.path == path && observation.backupKey == facts.key)
                facts.observed = observation;
        }
        // An unreliable backup keeps its key, trust and observation, but no change is claimed for
        // it.
        if (!isReliable(facts.trust))
            continue;
        facts.olderKey = olderKey;
        // The first reliable backup is compared with the one before it, so the index starts there,
        // or at the backup itself if there is none before.
        if (!indexStart)
            indexStart = backupForKey(olderKey.value_or(facts.key));
        const PathRecords own = recordsInBackup(records, facts.key);
        if (own.empty())
            continue;
        // Such an item is in neither backup. In the rare scenario, "Offer Harrowel v2.pages" is
        // added on day -22 and deleted on day -20 at 9:00, both between the backups of day -23 and
        // day -20 at 11:05.
        if (isAddition(own.front()) && own.back()->isDeletion())
            livedBetweenBackups = true;
        else
            facts.own = netChange(own, itemState(records));
    }
    PresenceTimeline::Result result = PresenceTimeline::result(timeline, backupForKey, std::nullopt, false);

    FileHistory history;
    history.path = path;
    history.isFolder = itemState(records) == ItemState::directory;
    history.versions = std::move(result.versions);
    history.presence = std::move(result.presence);
    std::ranges::transform(result.unknown, std::back_inserter(history.unknownBackups), backupForKey);

    const PathRecords pending = recordsInBackup(records, std::nullopt);
    if (!pending.empty() && pending.back()->isDeletion()) {
        history.pendingDeletionAt = pending.back()->changedAt;
        // A version that is still open ends with this deletion. It has a time but no backup key,
        // as no backup shows the deletion yet.
        if (!history.versions.empty() && !history.versions.back().end)
            history.versions.back().end = FileVersion::Deleted{std::nullopt, history.pendingDeletionAt};
        livedBetweenBackups |= std::ranges::any_of(pending, isAddition);
    }
    // If there is a version, a backup did hold the item, and the flag stays false.
    history.createdAndDeletedBetweenBackups = livedBetweenBackups && history.versions.empty();
    history.onThisMac = sampleLookup(data, path);
    // The newest record is enough: without a backup key, the present state is in no backup.
    if (!records.empty() && !records.back()->isDeletion())
        history.changedSinceLastBackup = !records.back()->backupKey;
    if (!data.backups.empty())
        history.oldestBackup = backupForKey(data.backups.back().key);
    history.markNotIndexedBefore(indexStart);
    history.markOnlyInCloud();
    return history;
}

} // namespace corvane
