#include "Sources/Indexer/FolderRenames.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Base/PathTree.h"

#include <map>
#include <unordered_map>

namespace corvane {

using Kind = ChangeEvent::Kind;

namespace {

enum class Side { source, destination, undecided };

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
    if (firstSide == secondSide)
        return firstSide == Side::undecided && isAdjacent ? std::optional(firstCameFirst) : std::nullopt;
    const bool isSource =
        firstSide == Side::source || (firstSide == Side::undecided && secondSide == Side::destination);
    // Both paths of one rename come right behind one another, the old one first.
    return isAdjacent && isSource != firstCameFirst ? std::nullopt : std::optional(isSource);
}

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

bool wasOnlyRenamed(const ChangeCandidate& folder)
{
    return folder.renameRecords == 1 && !containsAny(folder.kinds, Kind::created | Kind::removed);
}

/// Where the folders of a window were moved.
class FolderMoves {
public:
    explicit FolderMoves(const SetWindow& window) : timeline_(window.timeline)
    {
        const EventTimeline::Event* source = nullptr;
        for (const EventTimeline::Event& event : timeline_.events(window.lower, window.upper)) {
            if (!containsAll(event.kind, Kind::renamed | Kind::directory))
                continue;
            // Both paths of one rename come right behind one another, the old one first.
            const bool isDestination =
                source && source->eventID + 1 == event.eventID && source->fileID() == event.fileID();
            if (isDestination)
                moves_[timeline_.path(source->path)].emplace(event.eventID, event.path);
            source = isDestination ? nullptr : &event;
        }
    }

    bool isEmpty() const { return moves_.empty(); }

    /// Where an item ended up that was at `path` when event `since` happened.
    std::string lastPath(std::string path, std::uint64_t since) const
    {
        for (;;) {
            const std::pair<const std::uint64_t, EventTimeline::PathID>* next = nullptr;
            std::size_t length = 0; // of the folder that was moved next
            anyFolderAbove(path, [&](std::string_view folder) {
                const auto moves = moves_.find(folder);
                if (moves == moves_.end())
                    return false;
                const auto move = moves->second.upper_bound(since);
                if (move != moves->second.end() && (!next || move->first < next->first)) {
                    next = &*move;
                    length = folder.size();
                }
                return false;
            });
            if (!next)
                return path;
            path = timeline_.path(next->second) + path.substr(length);
            since = next->first;
        }
    }

private:
    using Moves = std::map<std::uint64_t, EventTimeline::PathID>; // the new paths by event

    const EventTimeline& timeline_;
    PathMap<Moves> moves_; // by the old path
};

} // namespace

void followIntoMovedFolders(const SetWindow& window, ChangeCandidates& candidates)
{
    const FolderMoves moves(window);
    if (moves.isEmpty())
        return;
    PathMap<ChangeCandidate> found;
    for (const ChangeCandidate& candidate : candidates.list) {
        if (!candidate.lastRename)
            continue;
        std::string path = moves.lastPath(candidate.path, candidate.lastRename->eventID);
        if (path == candidate.path || !JournalPath::isDescendant(path, window.scope))
            continue;
        if (const ChangeCandidate* known = candidates.find(path)) { // it has changed there
            if (known->fileID == candidate.fileID)
                candidates.list[static_cast<std::size_t>(known - candidates.list.data())].evidence |=
                    ChangeEntry::Evidence::rename;
            continue;
        }
        ChangeCandidate& moved = found.try_emplace(path, candidate).first->second;
        moved.path = std::move(path);
        moved.first = moved.last = moved.firstRename = moved.lastRename = nullptr;
        moved.renameRecords = 0;
    }
    for (auto& [path, candidate] : found)
        candidates.list.push_back(std::move(candidate));
    sortByPath(candidates.list, &ChangeCandidate::path);
}

void matchFolderRenames(const SetWindow& window, ChangeCandidates& candidates)
{
    std::unordered_map<std::uint64_t, std::vector<ChangeCandidate*>> foldersByID;
    for (ChangeCandidate& candidate : candidates.list) {
        if (candidate.isDirectory() && candidate.firstRename && candidate.fileID)
            foldersByID[*candidate.fileID].push_back(&candidate);
    }
    for (const auto& [fileID, folders] : foldersByID) {
        if (folders.size() != 2 || !wasOnlyRenamed(*folders[0]) || !wasOnlyRenamed(*folders[1]))
            continue;
        if (const std::optional<bool> isSource = isFirstTheSource(*folders[0], *folders[1])) {
            complete(*folders[0], *isSource, window);
            complete(*folders[1], !*isSource, window);
        }
    }
}

} // namespace corvane
