#include "Platform/Disks/SnapshotMount.h"

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/Disks.h"
#include "Platform/Disks/LinkedTree.h"
#include "Platform/Disks/OpenFiles.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>

namespace platform::disks {
namespace {

constexpr const char* stagingPrefix = ".mounting-"; // followed by the process that works in it

std::string treeOf(const std::string& snapshot, const std::string& device)
{
    for (const MountEntry& volume : mounts()) {
        if (volume.source != device)
            continue;
        for (const Snapshot& candidate : snapshots(volume.point)) {
            if (candidate.name == snapshot)
                return candidate.tree;
        }
    }
    throw SystemError(ENOENT, concat("cannot find ", snapshot, " on ", device));
}

std::string emptyFolder(const std::string& folder)
{
    const std::optional<std::string> real = paths::real(folder);
    if (!real)
        throw SystemError(errno, concat("cannot mount at ", folder));
    if (!files::contents(*real).empty())
        throw SystemError(ENOTEMPTY, concat("cannot mount at ", folder));
    return *real;
}

/// Read-only overlays need two folders; the second one is empty and on the same file system, so that inodes stay as
/// they are. Folders are named by their descriptors, since paths may hold what separates the options.
bool mountOverlay(const std::string& tree, const std::string& source, const std::string& point)
{
    const std::string nothing = paths::append(paths::parent(tree), ".empty");
    files::createFolders(nothing, 0700);
    const Descriptor upper(::open(tree.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const Descriptor lower(::open(nothing.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const std::string options = concat("lowerdir=/proc/self/fd/", upper.get(), ":/proc/self/fd/", lower.get());
    return upper && lower &&
           ::mount(source.c_str(), point.c_str(), "overlay", MS_RDONLY | MS_NOSUID | MS_NODEV, options.c_str()) == 0;
}

void swapFolders(const std::string& a, const std::string& b)
{
    if (::renameat2(AT_FDCWD, a.c_str(), AT_FDCWD, b.c_str(), RENAME_EXCHANGE) != 0)
        throw SystemError(errno, concat("cannot exchange ", a, " and ", b));
}

/// Trees that a killed process left behind in the making.
void removeAbandoned(const std::string& folder)
{
    for (const std::string& name : files::contents(folder)) {
        std::int64_t process = 0;
        if (name.starts_with(stagingPrefix) &&
            parseNumber(std::string_view(name).substr(std::char_traits<char>::length(stagingPrefix)), process) &&
            ::kill(static_cast<pid_t>(process), 0) != 0 && errno == ESRCH)
            removeTree(paths::append(folder, name));
    }
}

/// A folder beside the snapshots where a tree of links is made or taken apart, out of everybody's sight.
class Staging {
public:
    explicit Staging(const std::string& folder) : path_(paths::append(folder, concat(stagingPrefix, ::getpid())))
    {
        removeAbandoned(folder);
        removeTree(path_); // a prepared disk may have a link of this name
        files::createFolders(path_, 0700);
    }
    ~Staging()
    {
        try {
            removeTree(path_);
        } catch (const SystemError&) {
            // The next one who mounts finds it.
        }
    }
    Staging(const Staging&) = delete;
    Staging& operator=(const Staging&) = delete;

    const std::string& path() const { return path_; }

private:
    std::string path_;
};

/// Nothing is mounted at folders that are gone. Time Machine's own mounts come and go with their disks.
void forgetVanished()
{
    const std::string timeMachines = machine::path(machine::mountedBackups);
    DiskRegistry::change([&](DiskRegistry& registry) {
        std::erase_if(registry.mounts, [&](const MadeMount& mount) {
            return !paths::isInside(mount.point, timeMachines) && !files::exists(mount.point);
        });
    });
}

void remember(const MadeMount& mount)
{
    DiskRegistry::change([&](DiskRegistry& registry) { registry.mounts.push_back(mount); });
}

void forget(const std::string& point)
{
    DiskRegistry::change([&](DiskRegistry& registry) {
        std::erase_if(registry.mounts, [&](const MadeMount& mount) { return mount.point == point; });
    });
}

/// Where a tree of links is taken apart: on its own file system, where possible beside the snapshots.
std::string stagingFolder(const MadeMount& mount)
{
    const std::string device = mount.source.substr(mount.source.find('@') + 1);
    for (const MountEntry& volume : mounts()) {
        if (volume.source == device)
            return snapshotFolder(volume.point);
    }
    return paths::parent(mount.point);
}

} // namespace

void mountSnapshot(const std::string& snapshot, const std::string& device, const std::string& point)
{
    const std::string tree = treeOf(snapshot, device);
    const SnapshotHold hold(tree);
    if (!files::exists(tree))
        throw SystemError(ENOENT, concat("cannot find ", snapshot, " on ", device));
    MadeMount mount{.source = concat(snapshot, "@", device), .type = "apfs", .tree = tree, .isKernels = true};
    forgetVanished();
    const std::vector<MountEntry> mounted = mounts();
    const std::optional<std::string> real = paths::real(point);
    if (std::any_of(mounted.begin(), mounted.end(),
            [&](const MountEntry& entry) { return entry.source == mount.source || entry.point == real; }))
        throw SystemError(EBUSY, concat("cannot mount ", snapshot));

    mount.point = emptyFolder(point);
    remember(mount); // it counts once the kernel confirms it
    if (mountOverlay(tree, mount.source, mount.point))
        return;
    forget(mount.point);
    const std::optional<FileInfo> from = files::info(tree);
    const std::optional<FileInfo> to = files::info(mount.point);
    if (!from || !to || from->device != to->device)
        throw SystemError(EPERM, concat("cannot mount ", snapshot));
    const Staging staging(paths::parent(tree));
    linkTree(tree, staging.path());
    mount.isKernels = false;
    remember(mount); // first, so that there is never a tree that nobody can unmount
    try {
        swapFolders(staging.path(), mount.point);
    } catch (const SystemError&) {
        forget(mount.point);
        throw;
    }
}

void unmount(const std::string& point)
{
    const std::string folder = paths::real(point).value_or(point);
    const std::vector<MadeMount> made = DiskRegistry::read().mounts;
    const auto mount =
        std::find_if(made.rbegin(), made.rend(), [&](const MadeMount& other) { return other.point == folder; });
    if (mount == made.rend())
        throw SystemError(EINVAL, concat("cannot unmount ", point));
    if (mount->isKernels) {
        if (::umount2(folder.c_str(), UMOUNT_NOFOLLOW) != 0)
            throw SystemError(errno, concat("cannot unmount ", point));
    } else if (files::exists(folder)) { // else somebody has deleted the links
        if (isInUse(folder))
            throw SystemError(EBUSY, concat("cannot unmount ", point));
        const Staging staging(stagingFolder(*mount));
        swapFolders(staging.path(), folder);
    }
    forget(folder);
}

} // namespace platform::disks
