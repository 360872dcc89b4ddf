/*
 * Follows a path through a chain of recorded moves: each round applies the lowest-numbered move
 * above `since` among its folders, then searches again from the new path.
 */
#include "Sources/Base/FolderMoves.h"

namespace corvane {

std::string FolderMoves::lastPath(std::string path, std::uint64_t since, bool andItself) const
{
    for (;;) {
        const std::pair<const std::uint64_t, std::string>* next = nullptr;
        std::size_t length = 0; // of the path that was moved next
        const auto look = [&](std::string_view moved) {
            const auto moves = moves_.find(moved);
            if (moves == moves_.end())
                return false;
            const auto move = moves->second.upper_bound(since);
            if (move != moves->second.end() && (!next || move->first < next->first)) {
                next = &*move;
                length = moved.size();
            }
            // False keeps the search going, since a farther folder may have moved earlier.
            return false;
        };
        if (andItself)
            look(path);
        anyFolderAbove(path, look);
        if (!next)
            return path;
        // With "/a" moved to "/b" as number 5, "/a/x" becomes "/b/x"; only moves above 5 count
        // next, so moving back and forth still ends.
        path = next->second + path.substr(length);
        since = next->first;
    }
}

} // namespace corvane
