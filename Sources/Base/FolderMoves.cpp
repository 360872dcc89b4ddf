#include "Sources/Base/FolderMoves.h"

#include <tuple>

namespace corvane {

std::optional<std::pair<std::uint64_t, std::string>> FolderMoves::next(
    const std::string& path, std::uint64_t since) const
{
    const std::pair<const std::uint64_t, std::string>* next = nullptr;
    std::size_t length = 0; // of the folder that was moved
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
        return std::nullopt;
    return std::pair(next->first, next->second + path.substr(length));
}

std::string FolderMoves::lastPath(std::string path, std::uint64_t since) const
{
    while (auto move = next(path, since))
        std::tie(since, path) = std::move(*move);
    return path;
}

} // namespace corvane
