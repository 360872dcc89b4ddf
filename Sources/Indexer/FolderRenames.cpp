/*
 * Infers from rename events where folders and their contents were at the two ends of a window.
 * `followMovedFolders` records the folder moves forward and back in time, then adds candidates for
 * the last paths of arrived items and the first paths of departed ones. `matchFolderRenames` pairs
 * two folders with one file ID, decides which is the source and fills in missing states. Both hold
 * pointers into the candidate list, so it may grow only after their last use.
 */
#include "Sources/Indexer/FolderRenames.h"

#include "Sources/Base/FolderMoves.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/ParentPaths.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Indexer/StateInference.h"

#include <unordered_map>

namespace corvane {

using Kind = ChangeEvent::Kind;

namespace {

enum class Side { source, destination, undecided };

// One known end can be enough: present before and unknown after gives the source, unknown before
// and present after the destination. Present at both ends or absent at both stays undecided.
Side sideOf(const ChangeCandidate& folder)
{
    const auto is = [](const std::optional<ChangeCandidate::State>& state, bool present) {
        return state && (state->state != ItemState::absent) == present;
    };
    if ((is(folder.newer, false) && !is(folder.older, false)) || (is(folder.older, true) && !folder.newer))
        return Side::source;
    if ((is(folder.older, false) && !is(folder.newer, false)) || (!folder.older && is(folder.newer, true)))
        return Side::destination;
    return Side::undecided;
}

/// Whether the first of the two was renamed to the second; nothing where it can't be told.
std::optional<bool> isFirstTheSource(const ChangeCandidate& first, const ChangeCandidate& second)
{
    const Side firstSide = sideOf(first);
    const Side secondSide = sideOf(second);
    const std::uint64_t firstID = first.firstRename->eventID;
    const std::uint64_t secondID = second.firstRename->eventID;
    const bool isAdjacent = firstID + 1 == secondID || secondID + 1 == firstID;
    const bool firstCameFirst = firstID < secondID;
    // With the IDs 41 and 42 and both sides undecided, 41 is the source. Two sources or two
    // destinations contradict each other, and undecided folders with other events between them
    // give no order to go by.
    if (firstSide == secondSide)
        return firstSide == Side::undecided && isAdjacent ? std::optional(firstCameFirst) : std::nullopt;
    const bool isSource =
        firstSide == Side::source || (firstSide == Side::undecided && secondSide == Side::destination);
    // Both paths of one rename come right behind one another, the old one first.
    return isAdjacent && isSource != firstCameFirst ? std::nullopt : std::optional(isSource);
}

// Fills gaps and leaves known states alone. The window is split at the rename: the older state
// needs unchanged folders above the path up to the rename, the newer one from there on, since
// otherwise the path may have led elsewhere at that end. `firstRename` must be set.
void complete(ChangeCandidate& folder, bool isSource, const SetWindow& window)
{
    using State = ChangeCandidate::State;
    const EventTimeline& timeline = window.timeline;
    const std::uint64_t renamed = folder.firstRename->eventID;
    const State present{ItemState::directory, StateBasis::flags};
    const State absent{ItemState::absent, StateBasis::flags};
    if (!folder.older && !folder.inOlderBracket && !timeline.folderAboveChanged(folder.path, window.lower, renamed))
        folder.older = isSource ? present : absent;
    if (!folder.newer && !folder.inNewerBracket && !timeline.folderAboveChanged(folder.path, renamed, window.upper))
        folder.newer = isSource ? absent : present;
}

// A second rename, a creation or a deletion would leave open which of the events decides the state
// at either end.
bool wasOnlyRenamed(const ChangeCandidate& folder)
{
    return folder.renameRecords == 1 && !containsAny(folder.kinds, Kind::created | Kind::removed);
}

/// Whether the item's last event deleted it or moved it away.
bool hasLeft(const ChangeCandidate& item, const EventTimeline& timeline)
{
    // A rename event with no source before it is read as the old path's, so the item has gone.
    // With a source it is the new path's, and the item has arrived.
    return containsAny(item.last->kind, Kind::removed) ||
           (containsAny(item.last->kind, Kind::renamed) && !timeline.renameSource(*item.last));
}

/// Whether the item was deleted with its folder, whose entry stands for it.
bool wentWithFolder(const ChangeCandidate& item, const ChangeCandidates& candidates)
{
    // An item with a rename of its own isn't looked up, so it counts as having left by itself. Of
    // the folders above, only the direct parent is asked.
    const ChangeCandidate* const folder = item.lastRename ? nullptr : candidates.find(parentOrEmpty(item.path));
    return folder && folder->isDirectory() && containsAny(folder->last->kind, Kind::removed);
}

// The lookup gives a const pointer, so its offset is used to reach the same element for writing.
// The result is invalid once the list grows.
ChangeCandidate* findIn(ChangeCandidates& candidates, std::string_view path)
{
    const ChangeCandidate* const found = candidates.find(path);
    return found ? &candidates.list[static_cast<std::size_t>(found - candidates.list.data())] : nullptr;
}

/// The last paths of items that were moved into a folder before the folder itself was moved.
PathMap<ChangeCandidate> arrivals(const SetWindow& window, ChangeCandidates& candidates, const FolderMoves& moves)
{
    const EventTimeline& timeline = window.timeline;
    PathMap<ChangeCandidate> found;
    for (const ChangeCandidate& candidate : candidates.list) {
        const bool hasArrived = candidate.lastRename && timeline.renameSource(*candidate.lastRename);
        if (!hasArrived || StateInference::newerState(candidate.last->kind) == ItemState::absent)
            continue;
        // If event 10 moved an item to `/a/f` and event 20 renamed `/a` to `/b`, this gives
        // `/b/f`.
        std::string path = moves.lastPath(candidate.path, candidate.lastRename->eventID);
        if (path == candidate.path || !JournalPath::isDescendant(path, window.scope))
            continue;
        if (ChangeCandidate* changed = findIn(candidates, path)) { // it has changed there
            changed->evidence |= ChangeEntry::Evidence::rename;
            changed->firstMovedID = candidate.firstMovedID;
            continue;
        }
        ChangeCandidate& moved = found.try_emplace(path, candidate).first->second;
        moved.path = std::move(path);
        // The copied events name the former path, so they don't describe this one. Whoever reads
        // `last` has to expect null here.
        moved.first = moved.last = moved.firstRename = moved.lastRename = nullptr;
        moved.renameRecords = 0;
    }
    return found;
}

/// The first paths of items that left a folder after it was moved. `origins`: the moves from the new paths to the old
/// ones, back in time, so their event IDs are complemented.
PathMap<ChangeCandidate> departures(
    const SetWindow& window, ChangeCandidates& candidates, const FolderMoves& moves, const FolderMoves& origins)
{
    // Collected before anything is merged, because the second loop changes `last` and `kinds` of
    // candidates that the checks in this loop read.
    std::vector<std::pair<std::string, const ChangeCandidate*>> departed; // by the path in the older backup
    for (const ChangeCandidate& candidate : candidates.list) {
        if (!hasLeft(candidate, window.timeline) || wentWithFolder(candidate, candidates))
            continue;
        // The complement turns the order of time around. If event 20 renamed `/a` to `/b` and
        // event 30 deleted `/b/f`, ~20 is greater than ~30, so the rename counts as a later move
        // and leads back to `/a/f`.
        std::string origin = origins.lastPath(candidate.path, ~candidate.last->eventID);
        std::string place = moves.lastPath(candidate.path, candidate.last->eventID);
        if (origin != candidate.path && JournalPath::isDescendant(origin, window.scope))
            departed.emplace_back(origin, &candidate);
        // Noted for origins outside of the scope too, unlike the list above.
        if (origin != place)
            candidates.leftMovedFolder.emplace(std::move(origin), std::move(place));
    }
    PathMap<ChangeCandidate> found;
    for (const auto& [origin, candidate] : departed) {
        ChangeCandidate* const known = findIn(candidates, origin);
        if (!known) {
            found.try_emplace(origin, *candidate).first->second.path = origin;
        } else if (known->last->eventID < candidate->last->eventID) { // else the path was used again
            // The departure is the later event, so it decides how the item ended. What is known of
            // its beginning, such as the older state and the first rename, stays.
            known->kinds |= candidate->kinds;
            known->evidence |= candidate->evidence;
            known->inNewerBracket |= candidate->inNewerBracket;
            known->last = candidate->last;
            known->lastRename = candidate->lastRename;
            known->fileID = candidate->fileID;
        }
    }
    return found;
}

} // namespace

void followMovedFolders(const SetWindow& window, ChangeCandidates& candidates)
{
    const EventTimeline& timeline = window.timeline;
    FolderMoves moves;
    FolderMoves origins;
    for (const EventTimeline::Event& event : timeline.events(window.lower, window.upper)) {
        if (!containsAll(event.kind, Kind::renamed | Kind::directory))
            continue;
        // Only the new path's event has a source, so a rename is added once although it has two
        // events.
        if (const EventTimeline::Event* source = timeline.renameSource(event)) {
            moves.add(timeline.path(source->path), timeline.path(event.path), event.eventID);
            origins.add(timeline.path(event.path), timeline.path(source->path), ~event.eventID);
        }
    }
    if (moves.isEmpty())
        return;
    // Both searches have to end before the list grows: `departures` reads `last` of the listed
    // candidates, which is null in those that `arrivals` makes.
    PathMap<ChangeCandidate> found = arrivals(window, candidates, moves);
    found.merge(departures(window, candidates, moves, origins));
    for (auto& [path, candidate] : found)
        candidates.list.push_back(std::move(candidate));
    sortByPath(candidates.list, &ChangeCandidate::path);
}

void matchFolderRenames(const SetWindow& window, ChangeCandidates& candidates)
{
    std::unordered_map<std::uint64_t, std::vector<ChangeCandidate*>> foldersByID;
    for (ChangeCandidate& candidate : candidates.list) {
        // `isFirstTheSource` and `complete` dereference `firstRename` without a check, so folders
        // without one must stay out.
        if (candidate.isDirectory() && candidate.firstRename && candidate.fileID)
            foldersByID[*candidate.fileID].push_back(&candidate);
    }
    for (const auto& [fileID, folders] : foldersByID) {
        // With three or more paths for one file ID, no two of them can be taken as the ends of a
        // single rename.
        if (folders.size() != 2 || !wasOnlyRenamed(*folders[0]) || !wasOnlyRenamed(*folders[1]))
            continue;
        if (const std::optional<bool> isSource = isFirstTheSource(*folders[0], *folders[1])) {
            complete(*folders[0], *isSource, window);
            complete(*folders[1], !*isSource, window);
        }
    }
}

} // namespace corvane
