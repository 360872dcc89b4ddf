#pragma once

#include <string>

namespace platform::disks {

/// The stand-in for a mount: fills the empty folder `to` with hard links to the files of `from`. Folders are recreated
/// with their dates, modes and attributes. Both must be on one file system. Throws `SystemError` and then leaves `to`
/// half-filled.
void linkTree(const std::string& from, const std::string& to);

} // namespace platform::disks
