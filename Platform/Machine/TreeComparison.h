#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// One item in which two backups differ.
struct TreeDifference {
    enum class Kind { added, removed, changed };

    Kind kind;
    std::string path;                      // in the newer tree; of a removed item, in the older one
    std::string olderPath;                 // of a changed item
    std::optional<std::int64_t> size;      // nothing for a folder
    std::optional<std::int64_t> olderSize; // of a changed item
    std::vector<std::string> differences;  // what differs of a changed item: "size", "mtime", "data", "mode", …
};

/// Calls `tell` for every difference between two trees. An added or removed folder is one difference, without its
/// contents. Throws `SystemError` if one of the trees cannot be read.
void compareTrees(
    const std::string& older, const std::string& newer, const std::function<void(const TreeDifference&)>& tell);

/// The bytes of the files below `path` that no other backup holds.
std::int64_t uniqueSize(const std::string& path);

} // namespace platform::timemachine
