#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace corvane {

struct TreeTotals {
    std::int64_t bytes = 0; // of the regular files
    std::int64_t items = 0; // files, folders and links

    friend bool operator==(const TreeTotals&, const TreeTotals&) = default;
};

/// What lies below a folder, hidden items and the contents of packages included. Unreadable items and cloud
/// placeholders are not counted. `checkpoint` is called every now and then; what it throws ends the walk.
TreeTotals treeTotals(const std::string& folder, const std::function<void()>& checkpoint = nullptr);

inline std::int64_t treeSize(const std::string& folder, const std::function<void()>& checkpoint = nullptr)
{
    return treeTotals(folder, checkpoint).bytes;
}

} // namespace corvane
