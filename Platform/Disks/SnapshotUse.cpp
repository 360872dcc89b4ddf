/*
 * Guards snapshots with locks on their folders: a reader shares the lock, and a deletion wants it
 * alone but doesn't wait for it. The deletion checks open files, holds and mounts, renames the
 * tree while it has the lock, and empties it afterwards under the new name. What a crash leaves
 * under that name is removed later.
 */
#include "Platform/Disks/SnapshotUse.h"

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/FolderEntries.h"
#include "Platform/Disks/OpenFiles.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Foundation/Paths.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

namespace platform::disks {
namespace {

constexpr const char* deletingSuffix = ".deleting";

/// Keeps new holds waiting until `folder` is closed. A file system without locks has no holds either.
bool lockUnlessHeld(const Descriptor& folder)
{
    return ::flock(folder.get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

bool isMounted(const std::string& tree)
{
    return std::ranges::any_of(DiskRegistry::read().mounts, [&](const MadeMount& mount) {
        // An overlay is listed before the kernel has it, so the mount tables are asked; a tree of
        // links counts while its folder exists.
        return mount.tree == tree &&
               (mount.isKernels ? isMountedForAnyProcess(mount.point, mount.source) : files::exists(mount.point));
    });
}

} // namespace

SnapshotHold::SnapshotHold(const std::string& tree) : folder_(::open(tree.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC))
{
    // Waits while a deletion has the lock, and again after a signal. Without a folder the loop
    // ends at once.
    while (folder_ && ::flock(folder_.get(), LOCK_SH) != 0 && errno == EINTR) {
    }
}

bool isSnapshotInUse(const std::string& tree)
{
    // The lock tried here goes with the temporary descriptor at the end of the statement.
    return isInUse(tree) || isMounted(tree) || !lockUnlessHeld(openSubfolder(AT_FDCWD, tree.c_str()));
}

bool deleteSnapshot(const std::string& tree)
{
    const std::string leaving = tree + deletingSuffix;
    // An interrupted deletion may still occupy the name.
    removeTree(leaving);
    if (isInUse(tree))
        return false;
    {
        const Descriptor folder = openSubfolder(AT_FDCWD, tree.c_str());
        // Mounts are made under a hold, so none can slip in between this check and the rename.
        if (!lockUnlessHeld(folder) || isMounted(tree))
            return false;
        // The lock belongs to the open folder and stays through the rename. A mount that waited
        // for it then finds the tree's old name gone.
        files::move(tree, leaving);
    }
    removeTree(leaving);
    return true;
}

void finishDeletions(const std::string& snapshotFolder)
{
    for (const std::string& name : files::contents(snapshotFolder)) {
        if (name.ends_with(deletingSuffix))
            removeTree(paths::append(snapshotFolder, name));
    }
}

} // namespace platform::disks
