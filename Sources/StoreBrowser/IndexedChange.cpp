/*
 * Turns a stored entry into a change for a list, in two steps. `fromEntry` takes over what the
 * entry and its set say, but of the older backup only the key. `shown` resolves that key through
 * the `PathBackups` of the request at hand and leaves the stored change as it is.
 */
#include "Sources/StoreBrowser/IndexedChange.h"

#include "Sources/StoreBrowser/PathBackups.h"

namespace corvane {
namespace {

BrowseChange::Kind browseKind(ChangeEntry::Change change)
{
    switch (change) {
    case ChangeEntry::Change::added: return BrowseChange::Kind::added;
    case ChangeEntry::Change::removed: return BrowseChange::Kind::deleted;
    case ChangeEntry::Change::modified: return BrowseChange::Kind::modified;
    case ChangeEntry::Change::metadata: break;
    }
    return BrowseChange::Kind::metadata;
}

} // namespace

BrowseChange::Certainty certaintyOf(const ChangeEntry& entry)
{
    // This evidence outweighs the entry's flag: a certain entry near a boundary is shown as
    // `nearBoundary`. `fromEntry` keeps the flag in `isCertain` for that reason.
    if (containsAny(entry.evidence, ChangeEntry::Evidence::nearBoundary))
        return BrowseChange::Certainty::nearBoundary;
    return entry.certain ? BrowseChange::Certainty::certain : BrowseChange::Certainty::inferred;
}

IndexedChange IndexedChange::fromEntry(ChangeEntry entry, const ChangeSetRecord& set)
{
    using Evidence = ChangeEntry::Evidence;
    IndexedChange indexed;
    indexed.olderKey = set.olderKey;
    indexed.isCertain = entry.certain;
    BrowseChange& change = indexed.change;
    change.kind = browseKind(entry.change);
    change.certainty = certaintyOf(entry);
    change.isFolder = entry.isDirectory;
    change.isUnit = entry.isUnit;
    // A scan counts only where nothing else supports the entry: scan alone gives true, scan with
    // journal false.
    change.foundByScan = containsAny(entry.evidence, Evidence::scan) &&
                         !containsAny(entry.evidence, Evidence::journal | Evidence::rescan | Evidence::compare);
    change.backupID = set.newerKey;
    change.path = std::move(entry.path);
    change.movedFrom = std::move(entry.movedFrom);
    return indexed;
}

BrowseChange IndexedChange::shown(PathBackups& backups) const
{
    BrowseChange shown = change;
    // With an `olderKey` of 0 the older backup stays unset.
    if (olderKey >= 1)
        shown.olderBackup = backups.seenFrom(change.path).backup(olderKey);
    return shown;
}

} // namespace corvane
