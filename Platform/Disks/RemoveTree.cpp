/*
 * Deletes a tree from the bottom up, reaching each item by its name in the open folder above it.
 * The device of the topmost item is handed down, so that a folder on another one is recognised as
 * a mount. A failure doesn't stop the work on the siblings; the first error number travels up and
 * is thrown once at the end.
 */
#include "Platform/Disks/RemoveTree.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::disks {
namespace {

/// Removes as much as it can. Returns the first error number, or 0.
int removeItem(int parent, const char* name, std::uint64_t device)
{
    if (::unlinkat(parent, name, 0) == 0 || errno == ENOENT)
        return 0;
    // Saved at once, since the calls below may change errno.
    const int refusal = errno;
    const std::optional<FileInfo> info = files::info(parent, name);
    if (!info || info->kind != FileInfo::Kind::folder)
        return refusal;
    if (info->device != device)
        return EBUSY;
    // Listing and emptying a folder takes all three owner rights: 0555 becomes 0700 here.
    if ((info->mode & S_IRWXU) != S_IRWXU)
        ::fchmodat(parent, name, S_IRWXU, AT_SYMLINK_NOFOLLOW);

    int error = 0;
    const Descriptor folder = openSubfolder(parent, name);
    for (const FolderEntry& entry : folderEntries(folder.get()).value_or(std::vector<FolderEntry>())) {
        const int inner = removeItem(folder.get(), entry.name.c_str(), device);
        error = error != 0 ? error : inner;
    }
    // This decides: if the folder goes, errors from inside no longer matter.
    if (::unlinkat(parent, name, AT_REMOVEDIR) == 0 || errno == ENOENT)
        return 0;
    // The inner error names the cause, where errno would just say that the folder isn't empty.
    return error != 0 ? error : errno;
}

} // namespace

void removeTree(const std::string& path)
{
    const std::optional<FileInfo> info = files::info(path);
    if (const int error = removeItem(AT_FDCWD, path.c_str(), info ? info->device : 0); error != 0 && error != ENOTDIR)
        throw SystemError(error, concat("cannot remove ", path));
}

} // namespace platform::disks
