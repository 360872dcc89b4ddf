#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace corvane {

/// The bytes of all files below a folder, hidden ones and those in packages included. What can't be read counts
/// nothing, and neither does what is only in the cloud. `checkpoint` is called every now and then; what it throws ends
/// the walk.
std::int64_t treeSize(const std::string& folder, const std::function<void()>& checkpoint = nullptr);

} // namespace corvane
