#include "Platform/Foundation/ItemCopy.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <limits>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace platform::files {
namespace {

constexpr std::size_t blockSize = 1 << 20;

void writeAt(int file, const char* bytes, std::size_t size, off_t place)
{
    while (size > 0) {
        const ssize_t written = ::pwrite(file, bytes, size, place);
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            throw SystemError(errno, "cannot write");
        bytes += written;
        size -= static_cast<std::size_t>(written);
        place += written;
    }
}

std::string attributeValue(const std::string& path, const char* name)
{
    const ssize_t size = ::lgetxattr(path.c_str(), name, nullptr, 0);
    std::string value(static_cast<std::size_t>(std::max<ssize_t>(size, 0)), '\0');
    return ::lgetxattr(path.c_str(), name, value.data(), value.size()) == size ? value : "";
}

void copyAttributes(const std::string& from, const std::string& to)
{
    const ssize_t size = ::llistxattr(from.c_str(), nullptr, 0);
    if (size <= 0)
        return;
    std::string list(static_cast<std::size_t>(size), '\0');
    if (::llistxattr(from.c_str(), list.data(), list.size()) != size)
        return;
    for (const std::string& name : split(list, '\0')) {
        if (!name.starts_with("user.") && !name.starts_with("system.posix_acl_"))
            continue;
        const std::string value = attributeValue(from, name.c_str());
        ::lsetxattr(to.c_str(), name.c_str(), value.data(), value.size(), 0);
    }
}

bool isEmptyOfData(int file, off_t& place, off_t size)
{
    const off_t data = ::lseek(file, place, SEEK_DATA);
    if (data < 0 && errno == ENXIO) {
        place = size;
        return true;
    }
    place = std::max(place, data); // a file system that doesn't know has data everywhere
    return false;
}

} // namespace

void copyContent(const std::string& from, int to, const std::function<void(std::int64_t)>& onProgress)
{
    checkPlaceholder(from);
    const Descriptor source(::open(from.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!source || ::fstat(source.get(), &status) != 0)
        throwSystemError("open", from);
    std::string block(blockSize, '\0');
    off_t place = 0;
    while (!isEmptyOfData(source.get(), place, status.st_size)) {
        const ssize_t got = ::pread(source.get(), block.data(), block.size(), place);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            throwSystemError("read", from);
        if (got == 0)
            break;
        writeAt(to, block.data(), static_cast<std::size_t>(got), place);
        place += got;
        onProgress(place);
    }
    if (::ftruncate(to, std::max(place, status.st_size)) != 0)
        throw SystemError(errno, "cannot write");
}

void copyMarks(const std::string& from, const std::string& to)
{
    struct stat status;
    struct stat made;
    if (::lstat(from.c_str(), &status) != 0)
        throwSystemError("read", from);
    if (!S_ISLNK(status.st_mode))
        copyAttributes(from, to); // first, since rights may forbid it
    [[maybe_unused]] const int owned = ::lchown(to.c_str(), status.st_uid, status.st_gid);
    if (::lstat(to.c_str(), &made) != 0)
        throwSystemError("read", to);
    const bool hasOwner = made.st_uid == status.st_uid && made.st_gid == status.st_gid;
    const mode_t rights = status.st_mode & (hasOwner ? 07777 : 01777);
    if (!S_ISLNK(status.st_mode) && ::chmod(to.c_str(), rights) != 0 && errno != ENOTSUP)
        throwSystemError("write", to);
    const timespec times[] = {status.st_atim, status.st_mtim};
    if (::utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0 && errno != ENOTSUP)
        throwSystemError("write", to);
}

void moveToFreeName(const std::string& from, const std::string& to)
{
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return;
    if (errno != EINVAL && errno != ENOSYS && errno != ENOTSUP)
        throwSystemError("create", to);

    // A file system that can't do it in one step: an empty item keeps the name until this one replaces it.
    const bool isFolder = info(from) && info(from)->kind == FileInfo::Kind::folder;
    const int reserved =
        isFolder ? ::mkdir(to.c_str(), 0700) : ::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (reserved < 0)
        throwSystemError("create", to);
    const Descriptor file(isFolder ? -1 : reserved);
    if (::rename(from.c_str(), to.c_str()) != 0) {
        const int number = errno;
        isFolder ? ::rmdir(to.c_str()) : ::unlink(to.c_str());
        throw SystemError(number, concat("cannot create ", to));
    }
}

std::optional<std::int64_t> freeSpace(const std::string& folder)
{
    struct statvfs status;
    if (::statvfs(folder.c_str(), &status) != 0)
        return std::nullopt;
    std::int64_t bytes = 0;
    return __builtin_mul_overflow(status.f_bavail, status.f_frsize, &bytes) ? std::numeric_limits<std::int64_t>::max()
                                                                            : bytes;
}

} // namespace platform::files
