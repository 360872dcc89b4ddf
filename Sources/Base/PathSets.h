#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace corvane {

struct PathHash {
    using is_transparent = void;
    std::size_t operator()(std::string_view path) const { return std::hash<std::string_view>()(path); }
};

using PathSet = std::unordered_set<std::string, PathHash, std::equal_to<>>;
template <class Value>
using PathMap = std::unordered_map<std::string, Value, PathHash, std::equal_to<>>;

/// The folder that holds the path; empty for what lies directly in the root, and for the root.
inline std::string_view folderAbove(std::string_view path)
{
    const std::size_t slash = path.rfind('/');
    return slash == std::string_view::npos ? std::string_view() : path.substr(0, slash);
}

/// Whether the condition holds for one of the folders above the path, nearest first; the root is not among them.
template <class Condition>
bool anyFolderAbove(std::string_view path, const Condition& condition)
{
    for (path = folderAbove(path); !path.empty(); path = folderAbove(path)) {
        if (condition(path))
            return true;
    }
    return false;
}

} // namespace corvane
