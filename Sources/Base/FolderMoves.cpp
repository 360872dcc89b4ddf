#include "Sources/Base/FolderMoves.h"

namespace corvane {

std::string FolderMoves::lastPath(std::string path, std::uint64_t since) const
{
    for (;;) {
        const std::pair<const std::uint64_t, std::string>* next = nullptr;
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
        path = next->second + path.substr(length);
        since = next->first;
    }
}

} // namespace corvane
