#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Walking a tree by descriptors: this works at any depth, and no symbolic link can lead it astray. Failures leave
/// their reason in `errno`.
namespace platform::disks {

struct FolderEntry {
    std::string name;
    std::uint64_t inode = 0;
    bool mayBeFolder = false; // some file systems don't tell an entry's type
};

/// The entries of an open folder in inode order, in which a disk reads them fastest.
std::optional<std::vector<FolderEntry>> folderEntries(int folder);

/// Opens a folder for reading. Fails if the last component of `name` is a symbolic link.
Descriptor openSubfolder(int folder, const char* name);

/// Opens the folder at a relative path of any length; "" is `root` itself. Fails if any component is a symbolic link
/// or "..".
Descriptor openFolderBelow(int root, std::string_view path);

} // namespace platform::disks
