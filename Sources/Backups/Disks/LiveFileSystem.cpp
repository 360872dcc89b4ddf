/*
 * Answers questions about items on disk by asking the system afresh at each call, with nothing
 * kept in between. `lookup` does the main work, and `stat` passes on what it finds. `lookup` and
 * `contentsOfDirectory` both apply `isBehindLink`, so that what can only be reached through a link
 * there counts as not present, as it would in a backup. `finderFlags` and `isPackage` don't apply
 * that rule.
 */
#include "Sources/Backups/Disks/LiveFileSystem.h"

#include "Platform/Foundation/Attributes.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Backups/StatTime.h"
#include "Sources/Base/FileExtension.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
using platform::FileInfo;

namespace {

/// A backup holds a link, not what it leads to, so in the data volume and its snapshots nothing lies below a link.
/// Links above them, such as one to the home folder itself, are followed.
bool isBehindLink(const std::string& folder)
{
    return files::leadsThroughLink(folder) &&
           (platform::paths::isInside(folder, platform::machine::dataVolumeFolder()) ||
               platform::paths::isInside(folder, platform::machine::root()));
}

} // namespace

std::optional<FileStat> LiveFileSystem::stat(const std::string& path) { return lookup(path).stat(); }

bool LiveFileSystem::isReadable(const std::string& path)
{
    // Only EACCES counts as unreadable; a missing item or any other error gives true. The
    // effective user is tested, and a link is tested itself, not its target.
    return ::faccessat(AT_FDCWD, path.c_str(), R_OK, AT_EACCESS | AT_SYMLINK_NOFOLLOW) == 0 || errno != EACCES;
}

std::optional<std::vector<std::string>> LiveFileSystem::contentsOfDirectory(const std::string& path)
{
    // The folder itself is tested here, while `lookup` tests the parent: a link can be found as an
    // item, but nothing is listed below it.
    if (isBehindLink(path))
        return std::nullopt;
    try {
        return files::contents(path);
    } catch (const platform::SystemError&) {
        return std::nullopt;
    }
}

FileLookup LiveFileSystem::lookup(const std::string& path)
{
    int error = 0;
    // Only ENOENT and ENOTDIR prove that the item is absent. Any other error, such as EACCES on a
    // folder above, gives unknown, so that an item out of reach isn't taken for a deleted one.
    const std::optional<FileInfo> info = files::info(path, &error);
    if (!info)
        return error == ENOENT || error == ENOTDIR ? FileLookup::missing() : FileLookup::unknown();
    if (isBehindLink(platform::paths::parent(path)))
        return FileLookup::missing();
    FileStat stat;
    // Whatever isn't a folder counts as a file.
    stat.state = info->kind == FileInfo::Kind::folder ? ItemState::directory : ItemState::file;
    stat.size = info->size;
    stat.mtime = StatTime::time(info->modifiedNanoseconds);
    // The inode from `info` stands in where no identity can be had.
    stat.inode = files::identity(path).value_or(info->inode);
    stat.ctime = StatTime::time(info->changedNanoseconds);
    stat.isDataless = DatalessFlag::isSet(files::flags(path, *info));
    return FileLookup::found(stat);
}

std::optional<FinderFlags> LiveFileSystem::finderFlags(const std::string& path)
{
    const std::optional<FileInfo> info = files::info(path);
    if (!info)
        return std::nullopt;
    return FinderFlags{info->kind == FileInfo::Kind::folder, (files::flags(path) & files::hiddenFlag) != 0};
}

bool LiveFileSystem::isPackage(const std::string& path)
{
    const std::optional<FileInfo> info = files::info(path);
    return info && info->kind == FileInfo::Kind::folder && isPackageExtension(platform::paths::lastComponent(path));
}

} // namespace corvane
