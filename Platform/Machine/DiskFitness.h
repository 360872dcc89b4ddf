#pragma once

#include <optional>
#include <string>

namespace platform::timemachine {

/// Tries out in a temporary subfolder what backups need of a file system: hard and symbolic links, any file name,
/// modes, and dates in nanoseconds. Returns why `folder` can't hold backups, for people, or nothing if it can. A disk
/// that is full of backups can.
std::optional<std::string> whyUnfitForBackups(const std::string& folder);

} // namespace platform::timemachine
