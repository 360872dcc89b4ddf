#pragma once

#include "Platform/Foundation/TextHash.h"
#include "Sources/Base/ParentPaths.h"

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace corvane {

using PathSet = std::unordered_set<std::string, platform::TextHash, std::equal_to<>>;
template <class Value>
using PathMap = std::unordered_map<std::string, Value, platform::TextHash, std::equal_to<>>;

/// Whether the condition holds for any ancestor of the path. Ancestors are tried nearest first, without the root.
template <class Condition>
bool anyFolderAbove(std::string_view path, const Condition& condition)
{
    for (path = parentOrEmpty(path); !path.empty(); path = parentOrEmpty(path)) {
        if (condition(path))
            return true;
    }
    return false;
}

} // namespace corvane
