#pragma once

#include <string>

namespace platform::disks {

/// Deletes an item with all it holds, read-only folders included, at any depth. Symbolic links are removed, never
/// followed, and other file systems are not entered. A missing item is no error. Throws `SystemError` if anything is
/// left.
void removeTree(const std::string& path);

} // namespace platform::disks
