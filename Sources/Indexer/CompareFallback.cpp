/*
 * Builds the change set between one listed backup and the listed backup just before it by
 * comparing the two directly. A name without a predecessor, or one inside a longer complete set,
 * is refused by an exception before anything is stored. From then on a missing compare runner or a
 * failed comparison ends in a failed record, which is stored and returned like a normal result.
 */
#include "Sources/Indexer/ChangeIndexer.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/Indexer/ListedBackups.h"

#include <algorithm>

namespace corvane {

using platform::concat;

namespace {

/// A failure is no reason to lose a good set.
ChangeSetRecord storeFailure(ChangeIndexStore& store, ChangeSetRecord record, const std::string& reason)
{
    record.status = ChangeSetRecord::Status::failed;
    record.note = reason;
    const std::optional<ChangeSetRecord> stored = store.replaceSetUnlessComplete(record, {});
    // Without a stored record there is nothing to return, so the reason reaches the caller as an
    // exception instead.
    if (!stored)
        throw ChangeIndexer::IndexError(reason);
    return *stored;
}

} // namespace

ChangeSetRecord ChangeIndexer::compareFallback(
    const std::string& scope, const std::string& name, const std::vector<BackupPoint>& backups)
{
    const std::string folder = JournalPath::normalize(scope);
    const std::vector<BackupPoint> listed = listedBackups(backups);
    const auto newer = std::ranges::find(listed, name, &BackupPoint::name);
    // The first listed backup is refused like an unknown name: std::prev needs an element before
    // it.
    if (newer == listed.end() || newer == listed.begin())
        throw IndexError(concat("no backup before ", name, " to compare with"));
    const BackupPoint& older = *std::prev(newer);
    const std::int64_t key = *newer->indexKey();
    for (const ChangeSetRecord& set : store->checkedChangeSets(folder)) {
        // Both bounds are strict. A complete set from 100 to 300 blocks key 200, but not key 300,
        // whose own set may be built again.
        if (set.status == ChangeSetRecord::Status::complete && set.olderKey < key && key < set.newerKey)
            throw IndexError(
                concat(name, " lies inside a longer set: its changes are in the set ending at ", set.newer));
    }

    ChangeSetRecord record = ChangeSetRecord::between(folder, older, *newer);
    record.lowerID = older.lastEventID;
    record.upperID = newer->lastEventID;
    record.boundary = ChangeSetRecord::Boundary::exact;
    record.method = ChangeSetRecord::Method::compare;
    record.builtAt = now();
    if (!compare)
        return storeFailure(*store, record, std::string(SetNotes::noCompareRunner));
    // Errors from building the entries and from replaceSet are caught here too; storeFailure then
    // overwrites the status that was already set to complete.
    try {
        std::vector<CompareEntry> items = compare->compare(folder, older, *newer);
        std::erase_if(items, [&](const CompareEntry& item) { return !JournalPath::isDescendant(item.path, folder); });
        record.status = ChangeSetRecord::Status::complete;
        return store->replaceSet(
            record, ChangeSetBuilder::entriesFromCompare(items, older, *newer, builder.backupContents.get()));
    } catch (const std::exception& error) {
        return storeFailure(*store, record, error.what());
    }
}

} // namespace corvane
