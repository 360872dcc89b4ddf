/*
 * Lists and opens folders relative to open descriptors, one component at a time. The listing and
 * the descent both begin by reopening the given folder as ".", so the caller's descriptor stays
 * open and keeps its read position.
 */
#include "Platform/Disks/FolderEntries.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <memory>

namespace platform::disks {

std::optional<std::vector<FolderEntry>> folderEntries(int folder)
{
    Descriptor own = openSubfolder(folder, ".");
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(own ? ::fdopendir(own.get()) : nullptr, &::closedir);
    if (!stream)
        return std::nullopt;
    // The stream now owns the descriptor and closes it; keeping it here too would close it twice.
    own.release();
    std::vector<FolderEntry> entries;
    // A null result means either the end or an error, and only errno, cleared before each call,
    // tells them apart.
    for (errno = 0; const dirent* entry = ::readdir(stream.get()); errno = 0) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..")
            entries.push_back(
                {std::string(name), entry->d_ino, entry->d_type == DT_DIR || entry->d_type == DT_UNKNOWN});
    }
    if (errno != 0)
        return std::nullopt;
    std::ranges::sort(entries, {}, &FolderEntry::inode);
    return entries;
}

Descriptor openSubfolder(int folder, const char* name)
{
    return Descriptor(::openat(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

Descriptor openFolderBelow(int root, std::string_view path)
{
    Descriptor folder = openSubfolder(root, ".");
    for (const std::string& name : split(path, '/')) {
        // Empty components are skipped, so "a//b" opens a and then b. After a failure or ".." the
        // descriptor is empty and the rest is passed over.
        if (folder && !name.empty())
            folder = name == ".." ? Descriptor() : openSubfolder(folder.get(), name.c_str());
    }
    return folder;
}

} // namespace platform::disks
