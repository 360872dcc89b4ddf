/*
 * Rebuilds the folders of one tree inside another and gives everything else in it a second name by
 * hard link, so no file content is copied. The recursion creates a folder, fills it and only then
 * gives it the look of its source, because filling changes its dates and needs write permission.
 * The first failure ends the walk.
 */
#include "Platform/Disks/LinkedTree.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::disks {
namespace {

void copyLook(const std::string& from, const std::string& to)
{
    for (const std::string& name : files::attributeNames(from)) {
        if (const std::optional<std::string> value = files::attribute(from, name))
            files::setAttribute(to, name, *value);
    }
    if (const std::uint32_t flags = files::flags(from))
        files::setFlags(to, flags);
    struct stat info;
    if (::stat(from.c_str(), &info) != 0)
        throw SystemError(errno, concat("cannot read ", from));
    // The order that utimensat expects: access first, then modification.
    const timespec times[] = {info.st_atim, info.st_mtim};
    // Another owner is kept where the user may give files away, and nowhere else.
    if (::lchown(to.c_str(), info.st_uid, info.st_gid) != 0 && errno != EPERM)
        throw SystemError(errno, concat("cannot give away ", to));
    // The mask cuts off the type bits: 040755 becomes 0755.
    if (::chmod(to.c_str(), info.st_mode & 07777) != 0 || ::utimensat(AT_FDCWD, to.c_str(), times, 0) != 0)
        throw SystemError(errno, concat("cannot date ", to));
}

} // namespace

void linkTree(const std::string& from, const std::string& to)
{
    for (const std::string& name : files::contents(from)) {
        const std::string source = paths::append(from, name);
        const std::string target = paths::append(to, name);
        // An item without info takes the linking branch, where linkat reports why it can't be had.
        // A symbolic link is linked itself, since no flag asks to follow it.
        const std::optional<FileInfo> info = files::info(source);
        if (info && info->kind == FileInfo::Kind::folder) {
            // Writable for now, even if the source is read-only; copyLook sets the real mode at
            // the end.
            files::createFolders(target, 0700);
            linkTree(source, target);
        } else if (::linkat(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), 0) != 0) {
            throw SystemError(errno, concat("cannot link ", source));
        }
    }
    copyLook(from, to);
}

} // namespace platform::disks
