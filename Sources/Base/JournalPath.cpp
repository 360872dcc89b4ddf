/*
 * Reduces paths to one spelling and answers questions about ancestry purely by comparing text at
 * the slashes.
 */
#include "Sources/Base/JournalPath.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"

namespace corvane {

std::string JournalPath::normalize(std::string_view path)
{
    constexpr std::string_view volume = platform::machine::dataVolume;
    // The slash must follow: the bare mount point, or a longer name that merely begins like it,
    // stays whole.
    if (path.starts_with(volume) && path.substr(volume.size()).starts_with('/'))
        path.remove_prefix(volume.size());
    while (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    return std::string(path);
}

std::string JournalPath::realPath(const std::string& path)
{
    return normalize(platform::paths::real(path).value_or(path));
}

std::vector<std::string> JournalPath::ancestors(std::string_view path)
{
    std::vector<std::string> folders;
    // Stopping at slash 0 leaves out the root: "/a/b/c" gives "/a/b", then "/a".
    for (std::size_t slash = path.rfind('/'); slash != std::string_view::npos && slash > 0; slash = path.rfind('/')) {
        path = path.substr(0, slash);
        folders.emplace_back(path);
    }
    return folders;
}

bool JournalPath::isDescendant(std::string_view path, std::string_view folder)
{
    // The slash check keeps "/ab" from counting as below "/a".
    return folder == "/" || (path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
}

} // namespace corvane
