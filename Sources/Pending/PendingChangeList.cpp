/*
 * Turns the items kept per path into the list of changes. A first pass gathers the folders that
 * stand for their contents and groups items by the file of their first rename, so that `pairMoves`
 * can match places left with places reached. A second pass filters the items by these findings and
 * rewrites matched arrivals as moves. The string views and pointers used in between refer into
 * `items`, which must stay unchanged until the end.
 */
#include "Sources/Pending/PendingChangeList.h"

#include "Sources/Base/FileExtension.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace corvane {
namespace {

using Kind = BrowseChange::Kind;
using Items = std::vector<const PendingItem*>;

struct Moves {
    std::unordered_map<std::string_view, SharedOptional<std::string>> origins; // by the new path
    std::unordered_set<std::string_view> dropped;
};

/// `sameFile`: the items whose first rename was that of one file.
void pairMoves(const Items& sameFile, Moves& moves)
{
    Items sources;
    Items destinations;
    for (const PendingItem* item : sameFile) {
        if (item->change.kind == Kind::deleted)
            sources.push_back(item);
        else if (item->arrived)
            destinations.push_back(item);
    }
    // One side alone proves no move: the items stay plain deletions or additions.
    if (sources.empty() || destinations.empty())
        return;
    // The earliest rename comes first. For a file moved from A to B and on to C, the sources are A
    // and B: A stays listed as deleted, B is dropped, and C gets A as its origin.
    std::sort(sources.begin(), sources.end(),
        [](const PendingItem* a, const PendingItem* b) { return a->renameID < b->renameID; });
    const bool isInCloud = std::any_of(
        destinations.begin(), destinations.end(), [](const PendingItem* item) { return item->isPlaceholder; });
    // The place where the backup has the file stays listed; where it only passed through is not.
    for (auto source = sources.begin() + (isInCloud ? 0 : 1); source != sources.end(); ++source)
        moves.dropped.insert((*source)->change.path);
    // With a placeholder among the destinations, A would be dropped too and no origin is noted, as
    // the placeholder itself is not listed either.
    if (isInCloud)
        return;
    const SharedOptional<std::string> origin = sources.front()->change.path;
    for (const PendingItem* destination : destinations)
        moves.origins[destination->change.path] = origin;
}

} // namespace

std::vector<BrowseChange> listPendingChanges(const PathMap<PendingItem>& items)
{
    std::unordered_set<std::string_view> units;
    std::unordered_map<std::uint64_t, Items> renames;
    for (const auto& [path, item] : items) {
        if (item.change.isUnit && item.change.kind != Kind::modified) // contents stay listed beside a replaced folder
            units.insert(path);
        if (item.renameInode)
            renames[*item.renameInode].push_back(&item);
    }
    Moves moves;
    for (const auto& [inode, sameFile] : renames)
        pairMoves(sameFile, moves);

    std::vector<BrowseChange> changes;
    for (const auto& [path, item] : items) {
        const auto isUnit = [&](std::string_view folder) { return units.contains(folder); };
        const auto origin = moves.origins.find(path);
        // A moved item is listed even below a folder that stands for its contents, unless it lies
        // inside a package.
        const bool isMovedIn = origin != moves.origins.end() && !isInsidePackage(path);
        if (item.isPlaceholder || moves.dropped.contains(path) || (!isMovedIn && anyFolderAbove(path, isUnit)))
            continue;
        BrowseChange& change = changes.emplace_back(item.change);
        if (origin == moves.origins.end())
            continue;
        // Whatever kind was concluded for a matched arrival, it is listed as an addition, and a
        // folder as one unit.
        change.kind = Kind::added;
        change.movedFrom = origin->second;
        change.isUnit = change.isUnit || change.isFolder;
    }
    return changes;
}

} // namespace corvane
