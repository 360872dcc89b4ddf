#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// One item that two backups do not share.
struct TreeDifference {
    enum class Kind { added, removed, changed };

    Kind kind;
    std::string path;                      // in the newer tree; of a removed item, in the older one
    std::string olderPath;                 // of a changed item
    std::optional<std::int64_t> size;      // nothing for a folder
    std::optional<std::int64_t> olderSize; // of a changed item
    std::vector<std::string> differences;  // what differs of a changed item: "size", "mtime", "data", "mode", …
};

/// Tells every difference between two trees. A folder that only one of them has is told once, without what it holds.
/// Throws `SystemError` where one of the trees cannot be read.
void compareTrees(
    const std::string& older, const std::string& newer, const std::function<void(const TreeDifference&)>& tell);

/// The bytes of the files below `path` that no other backup holds.
std::int64_t uniqueSize(const std::string& path);

} // namespace platform::timemachine
