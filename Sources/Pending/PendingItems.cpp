/*
 * Works out an item for each path with new information. Changed paths queue up in `dirty_`. An
 * update first refreshes the folder-wide facts, which can queue more paths, then concludes each
 * queued path from its events, its rename, its current state and what is known of the backup. A
 * last pass follows items into folders that were moved after them. Paths whose conclusion needs a
 * look into the backup collect in `open_`, and an answer queues them again.
 */
#include "Sources/Pending/PendingItems.h"

#include "Sources/Base/FolderMoves.h"

#include <utility>

namespace corvane {
namespace {

using EventKind = ChangeEvent::Kind;

void setMember(PathSet& set, const std::string& path, bool isMember)
{
    if (isMember)
        set.insert(path);
    else
        set.erase(path);
}

// One event can carry several kinds, without their order. Created alone passes; created and
// renamed together doesn't, since the item may have existed before.
bool beginsWithCreation(const PathSummary& events)
{
    return (events.firstKind & (EventKind::created | EventKind::removed | EventKind::renamed)) == EventKind::created;
}

bool isCreatedFolder(const PathSummary& events)
{
    return containsAny(events.kinds, EventKind::directory) && beginsWithCreation(events);
}

} // namespace

void PendingItems::reset()
{
    // `existence_` and `renames_` stay, since they describe this computer and the journal, not the
    // backup.
    items_.clear();
    dirty_.clear();
    unknownOlder_.clear();
    untimed_.clear();
    mustScan_.clear();
    created_.clear();
    moved_.clear();
    emptied_.clear();
    arrivedFolders_.clear();
    passed_.clear();
    followed_.clear();
    open_.clear();
    inBackup_.clear();
}

void PendingItems::resetForOtherEvents()
{
    // Both caches rely on event IDs, which can't be compared across stores: an old look-up with a
    // high ID would pass as current.
    reset();
    existence_.clear();
    renames_.clear();
}

std::int64_t PendingItems::answer(const BackupStates& states, const std::vector<std::string>& paths)
{
    std::int64_t count = 0;
    for (const std::string& path : paths) {
        const auto state = states.find(path);
        // A path without an entry stays open. An entry with an empty value counts as an answer:
        // the item is absent from the backup.
        if (state == states.end())
            continue;
        inBackup_.insert_or_assign(path, state->second);
        open_.erase(path);
        dirty_.insert(path);
        ++count;
    }
    return count;
}

void PendingItems::update(const Context& context)
{
    // This must come first: the next step reads `emptied_`, and both add to `dirty_`, which must
    // not grow while the loop below walks it.
    noteCreatedAndEmptiedFolders(context.events);
    dropLookUpsBelowChangedFolders(context.events);
    if (clock_ != context.clock.signature())
        dirty_.insert(untimed_.begin(), untimed_.end());
    // Followed items derive from other paths' events, so they are removed and built anew. This
    // precedes the loop, which may give such a path an item of its own.
    for (const std::string& path : followed_)
        items_.erase(path);
    followed_.clear();
    for (const std::string& path : dirty_)
        update(path, context);
    followIntoMovedFolders(context);
    // Reached only if nothing threw; otherwise the paths stay queued for the next call.
    clock_ = context.clock.signature();
    dirty_.clear();
    trimMemory(context.events);
}

/// What lies in a folder moves with it, without an event of its own.
void PendingItems::dropLookUpsBelowChangedFolders(const PendingEvents& events)
{
    PathSet folders;
    for (const std::string& path : dirty_) {
        const std::optional<PathSummary> summary = events.summary(path);
        if (!summary || !containsAny(summary->kinds, EventKind::directory) ||
            !containsAny(summary->kinds, EventKind::renamed | EventKind::removed))
            continue;
        // A folder that left the volume as a whole took along what it held; one that was deleted was emptied before.
        const bool isMadeAgain = containsAll(summary->kinds, EventKind::removed | EventKind::created) &&
                                 !beginsWithCreation(*summary) && !emptied_.contains(path);
        // `moved_` remembers the folder, so a move counts as new only once. Later events are
        // caught by the next check: a look-up made at event 100 is outdated if the folder's newest
        // event is 120.
        const bool isNewlyMoved =
            (containsAny(summary->kinds, EventKind::renamed) || isMadeAgain) && moved_.insert(path).second;
        const auto known = existence_.find(path);
        if (isNewlyMoved || known == existence_.end() || known->second.at < summary->lastID)
            folders.insert(path);
    }
    if (folders.empty())
        return;
    // The dropped paths have no new event to queue them, so they are queued here and looked up
    // again.
    std::erase_if(existence_, [&](const auto& lookUp) {
        const bool isBelow =
            anyFolderAbove(lookUp.first, [&](std::string_view folder) { return folders.contains(folder); });
        if (isBelow)
            dirty_.insert(lookUp.first);
        return isBelow;
    });
}

void PendingItems::noteCreatedAndEmptiedFolders(const PendingEvents& events)
{
    bool hasMore = false;
    bool hasLess = false; // older events came in, and one of them shows that the folder was there
    for (const std::string& path : dirty_) {
        const std::optional<PathSummary> summary = events.summary(path);
        if (!summary)
            continue;
        if (isCreatedFolder(*summary))
            hasMore |= created_.insert(path).second;
        else
            hasLess |= created_.erase(path) > 0;
        // The item was there before its first event and has left this path, so its parent lost
        // something that the backup may hold.
        if (containsAny(summary->kinds, EventKind::renamed | EventKind::removed) && !beginsWithCreation(*summary))
            emptied_.emplace(parentOrEmpty(path));
    }
    // If a folder turns out not to be new, settled items below it may rest on the wrong
    // assumption, so requeueing `unknownOlder_` wouldn't be enough. A newly found creation can
    // only help those still unknown.
    if (hasLess)
        events.addPaths(dirty_);
    else if (hasMore)
        dirty_.insert(unknownOlder_.begin(), unknownOlder_.end());
}

void PendingItems::update(const std::string& path, const Context& context)
{
    const std::optional<PathSummary> events = context.events.summary(path);
    if (!events) {
        // Without events the path has no change to show, so it must leave the sets too, or it
        // would still be asked for or followed.
        items_.erase(path);
        existence_.erase(path);
        for (PathSet* set : {&unknownOlder_, &mustScan_, &untimed_, &arrivedFolders_, &passed_})
            set->erase(path);
        open_.erase(path);
        return;
    }
    PendingEvidence evidence;
    evidence.events = *events;
    evidence.rename = rename(*events, context.journal);
    evidence.isInsideCreated =
        !created_.empty() && anyFolderAbove(path, [&](std::string_view folder) { return created_.contains(folder); });
    evidence.isInsideMoved =
        !moved_.empty() && anyFolderAbove(path, [&](std::string_view folder) { return moved_.contains(folder); });
    evidence.isReplaced = moved_.contains(path);
    evidence.now = lookUp(*events, context.lookup);
    // Without an entry the evidence stays unset, which means unknown, not absent.
    if (const auto held = inBackup_.find(path); held != inBackup_.end())
        evidence.inBackup = held->second;

    PendingConclusion conclusion = concludePending(evidence, context.boundary, context.newest, context.clock);
    const std::optional<PendingItem>& item = conclusion.item;
    const bool hasArrived = evidence.rename && !evidence.rename->isSource;
    setMember(arrivedFolders_, path, hasArrived && containsAny(events->kinds, EventKind::directory));
    // It arrived and is gone without a removal as its last event, so a folder around it may have
    // moved. For example, `/a/x` moves to `/b/x`, then `/b` becomes `/c`: `/b/x` is missing, but
    // has no event for that.
    setMember(passed_, path,
        hasArrived && evidence.now.kind() == FileLookup::Kind::missing &&
            !containsAny(events->lastKind, EventKind::removed));
    setMember(mustScan_, path, containsAny(events->kinds, EventKind::mustScan));
    setMember(unknownOlder_, path, item && item->olderUnknown);
    setMember(untimed_, path, item && !item->change.changedAt && events->lastSource == ChangeEvent::Source::history);
    if (conclusion.needsFact)
        open_.insert(path);
    else
        open_.erase(path);
    // This comes last, because `item` refers to the conclusion that is moved from here.
    if (item)
        items_.insert_or_assign(path, std::move(*conclusion.item));
    else
        items_.erase(path);
}

void PendingItems::followIntoMovedFolders(const Context& context)
{
    if (passed_.empty() || arrivedFolders_.empty())
        return;
    FolderMoves moves;
    for (const std::string& folder : arrivedFolders_) {
        const std::optional<PathSummary> events = context.events.summary(folder);
        if (const auto arrival = events ? rename(*events, context.journal) : std::nullopt)
            moves.add(arrival->partner, folder, events->firstID);
    }
    for (const std::string& path : passed_) {
        PendingEvidence evidence;
        evidence.events = context.events.summary(path).value_or(PathSummary());
        // Only the path is replaced; the event IDs remain those of the old path, so `rename` still
        // finds the original partner.
        evidence.events.path = moves.lastPath(path, evidence.events.firstID);
        if (evidence.events.path == path)
            continue;
        evidence.now = lookUp(evidence.events, context.lookup);
        evidence.rename = rename(evidence.events, context.journal);
        std::optional<PendingItem> item =
            concludePending(evidence, context.boundary, context.newest, context.clock).item;
        if (!item || !item->arrived)
            continue;
        // A path that already has an item keeps it and only gains the arrival. A new one is noted
        // in `followed_`, so that the next update can remove it.
        const auto [known, isNew] = items_.try_emplace(evidence.events.path, *item);
        if (isNew) {
            followed_.insert(known->first);
        } else if (known->second.change.kind != BrowseChange::Kind::deleted) { // it has changed there
            known->second.arrived = true;
            known->second.renameInode = item->renameInode;
            known->second.renameID = item->renameID;
        }
    }
}

std::optional<RenameHalf> PendingItems::rename(const PathSummary& events, JournalStore& journal)
{
    constexpr std::uint64_t radius = 64; // both halves are recorded together
    // Only a rename that is the path's very first event tells where the item was at the start.
    if (events.firstRenameID != events.firstID || !events.firstRenameFileID)
        return std::nullopt;
    const auto known = renames_.find(events.firstID);
    if (known != renames_.end())
        return known->second;
    auto partner = journal.renamePartner(events.firstID, *events.firstRenameFileID, radius);
    std::optional<RenameHalf> half;
    // The old path has the lower event ID: of events 100 and 101, the path of 100 is the source
    // and that of 101 the arrival.
    if (partner)
        half = RenameHalf{events.firstID < partner->eventID, std::move(partner->path)};
    return renames_[events.firstID] = std::move(half);
}

const FileLookup& PendingItems::lookUp(const PathSummary& events, const Lookup& lookup)
{
    // A look-up holds until the path has a newer event: one made at event 50 serves for 50, but
    // not for 51. Moves of a folder above are handled by `dropLookUpsBelowChangedFolders`.
    const auto known = existence_.find(events.path);
    if (known != existence_.end() && known->second.at >= events.lastID)
        return known->second.found;
    return existence_.insert_or_assign(events.path, Existence{lookup(events.path), events.lastID}).first->second.found;
}

void PendingItems::trimMemory(const PendingEvents& events)
{
    // With 5,000 paths the limit is 20,000 entries. Renames are keyed by event, not path, so they
    // are dropped as a whole and found again when needed.
    const std::size_t limit = 2 * events.pathCount() + 10'000;
    if (existence_.size() > limit)
        std::erase_if(existence_, [&](const auto& entry) { return !events.summary(entry.first); });
    if (renames_.size() > limit)
        renames_.clear();
}

} // namespace corvane
