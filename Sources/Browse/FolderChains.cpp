/*
 * Lists the folders on the way from a base down to a path, shortest first.
 */
#include "Sources/Browse/FolderChains.h"

#include "Platform/Foundation/Paths.h"

#include <algorithm>

namespace corvane {

std::vector<std::string_view> foldersBelow(std::string_view base, std::string_view last)
{
    std::vector<std::string_view> folders;
    if (last == "/" || !platform::paths::isInside(last, base))
        return folders;
    for (std::size_t end = base == "/" ? 0 : base.size(); end < last.size();) {
        // From /a to /a/b/c the end moves from 2 to 4 and 6, giving /a/b and /a/b/c.
        end = std::min(last.find('/', end + 1), last.size());
        folders.push_back(last.substr(0, end));
    }
    return folders;
}

} // namespace corvane
