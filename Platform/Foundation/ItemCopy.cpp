#include "Platform/Foundation/ItemCopy.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <limits>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <tuple>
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

/// The next stretch of a file at or after `place` that is not a hole; empty at the file's end.
std::pair<off_t, off_t> nextData(int file, off_t place, off_t size)
{
    const off_t data = ::lseek(file, place, SEEK_DATA);
    if (data < 0) // a file system that doesn't know its holes has data everywhere
        return {errno == ENXIO ? size : place, size};
    const off_t hole = ::lseek(file, data, SEEK_HOLE);
    return {data, hole > data ? std::min(hole, size) : size};
}

/// The ways in which a file system says that it stores no modes or dates, or none that this user may set.
bool isRefusal(int number)
{
    return number == ENOTSUP || number == ENOSYS || number == EPERM || number == EACCES || number == EINVAL;
}

/// A file system that has no such call has nothing to flush.
void checkFlushed(int result, const std::string& path)
{
    if (result != 0 && errno != EINVAL && errno != ENOSYS && errno != ENOTSUP)
        throwSystemError("flush", path);
}

} // namespace

std::int64_t copyContent(const std::string& from, int to, const std::function<void(std::int64_t)>& onProgress)
{
    checkPlaceholder(from);
    const Descriptor source(::open(from.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!source || ::fstat(source.get(), &status) != 0)
        throwSystemError("open", from);
    const off_t size = status.st_size;
    std::string block(std::min(blockSize, static_cast<std::size_t>(size)), '\0');
    for (off_t place = 0, end = 0; place < size;) {
        if (place == end) {
            std::tie(place, end) = nextData(source.get(), place, size);
            continue;
        }
        const std::size_t wanted = std::min(block.size(), static_cast<std::size_t>(end - place));
        const ssize_t got = ::pread(source.get(), block.data(), wanted, place);
        if (got < 0 && errno == EINTR)
            continue;
        if (got <= 0) // a file that ends early must not be padded with zeros
            throwSystemError("read", from, got < 0 ? errno : EIO);
        writeAt(to, block.data(), static_cast<std::size_t>(got), place);
        place += got;
        onProgress(place);
    }
    if (::ftruncate(to, size) != 0)
        throw SystemError(errno, "cannot write");
    return size;
}

void closeWritten(Descriptor file)
{
    struct statfs system;
    if (::fstatfs(file.get(), &system) == 0 && system.f_type == FUSE_SUPER_MAGIC) // syncfs doesn't reach these
        checkFlushed(::fsync(file.get()), "a file");
    if (::close(file.release()) != 0 && errno != EINTR)
        throw SystemError(errno, "cannot write");
}

void flush(const std::string& path)
{
    const auto item = info(path);
    if (item && item->kind == FileInfo::Kind::file) {
        if (const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC)); file)
            return checkFlushed(::fsync(file.get()), path);
    }
    // One syncfs costs far less than an fsync for each file of a tree. Any descriptor of the file system will do, and
    // the user may lack the right to read one of the two.
    Descriptor folder(::open(paths::parent(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder)
        folder = Descriptor(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!folder && errno == EACCES)
        return ::sync();
    checkFlushed(folder ? ::syncfs(folder.get()) : -1, path);
}

void flushNames(const std::string& folder)
{
    if (const Descriptor file(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); file)
        checkFlushed(::fsync(file.get()), folder);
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
    if (!S_ISLNK(status.st_mode) && ::chmod(to.c_str(), rights) != 0 && !isRefusal(errno))
        throwSystemError("write", to);
    const timespec times[] = {status.st_atim, status.st_mtim};
    if (::utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0 && !isRefusal(errno))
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
