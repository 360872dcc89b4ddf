/*
 * Wraps the POSIX file calls so that a failure becomes a `SystemError` or an empty result, and
 * descriptors close themselves. Both write functions build a complete new file beside the target
 * and rename it over the old one, so a failure on the way leaves the old file as it was. They
 * differ in that only the durable one waits for the disk, once for the bytes and once for the
 * folder entry. Reading trusts neither the stated size nor a single call to deliver everything.
 */
#include "Platform/Foundation/Files.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <linux/openat2.h>
#include <memory>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace platform {

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept
{
    // Without this check, assigning a descriptor to itself would close it and leave -1.
    if (this != &other) {
        close();
        number_ = other.release();
    }
    return *this;
}

void Descriptor::close()
{
    // `release` sets the number to -1 before the system call, so a second close, such as the
    // destructor's, does nothing and can't hit a number that has been given out again.
    if (number_ >= 0)
        ::close(release());
}

namespace files {
namespace {

/// File systems keep times of more than 64 bits of nanoseconds: those count as the last, or first, that has a number.
std::int64_t nanoseconds(const timespec& time)
{
    std::int64_t count = 0;
    // For example, 10,000,000,000 seconds would be 10^19 nanoseconds, above the largest value of
    // about 9.22 * 10^18, so the result is INT64_MAX; the same number of seconds before 1970 gives
    // INT64_MIN.
    if (__builtin_mul_overflow(time.tv_sec, 1'000'000'000, &count) ||
        __builtin_add_overflow(count, time.tv_nsec, &count))
        return time.tv_sec > 0 ? INT64_MAX : INT64_MIN;
    return count;
}

FileInfo::Kind kind(mode_t mode)
{
    switch (mode & S_IFMT) {
    case S_IFREG: return FileInfo::Kind::file;
    case S_IFDIR: return FileInfo::Kind::folder;
    case S_IFLNK: return FileInfo::Kind::link;
    default: return FileInfo::Kind::other;
    }
}

Descriptor openFile(const std::string& path, int flags)
{
    int number = -1;
    // A signal can interrupt an open that waits, which is no failure of the file, so the call is
    // repeated.
    do {
        number = ::open(path.c_str(), flags | O_CLOEXEC);
    } while (number < 0 && errno == EINTR);
    if (number < 0)
        throwSystemError("open", path);
    return Descriptor(number);
}

void writeAll(int descriptor, std::string_view bytes, const std::string& path)
{
    while (!bytes.empty()) {
        const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR)
            throwSystemError("write", path);
        // A write may take only part of the bytes, and the loop goes on with the rest. An
        // interrupted one returns -1, which counts as 0 here, so the same bytes are tried again.
        bytes.remove_prefix(static_cast<std::size_t>(std::max<ssize_t>(written, 0)));
    }
}

/// A new file beside its later place, removed again unless it got there.
class ReplacementFile {
public:
    explicit ReplacementFile(const std::string& target)
        : target_(target), path_(paths::append(paths::parent(target), ".quillmere-XXXXXX"))
    {
        // The call replaces the six X in `path_` with the name it chose, which is why it gets
        // writable data. Lying in the target's folder keeps the later rename within one file
        // system. The file starts out readable by its owner alone, until `fill` sets the mode.
        file_ = Descriptor(::mkostemp(path_.data(), O_CLOEXEC));
        if (!file_)
            throwSystemError("write", target_);
    }
    ~ReplacementFile()
    {
        if (!path_.empty())
            ::unlink(path_.c_str());
    }
    ReplacementFile(const ReplacementFile&) = delete;
    ReplacementFile& operator=(const ReplacementFile&) = delete;

    void fill(std::string_view bytes, std::uint32_t mode)
    {
        writeAll(file_.get(), bytes, target_);
        // Unlike a mode given when a file is created, this one is not reduced by the umask, so the
        // permissions of a replaced file carry over exactly.
        if (::fchmod(file_.get(), mode) != 0)
            throwSystemError("write", target_);
    }
    void waitForDisk()
    {
        if (::fsync(file_.get()) != 0)
            throwSystemError("write", target_);
    }
    void takeItsPlace()
    {
        if (::rename(path_.c_str(), target_.c_str()) != 0)
            throwSystemError("replace", target_);
        // The temporary name is gone now; an empty path tells the destructor that there is nothing
        // to remove.
        path_.clear();
    }

private:
    std::string target_;
    std::string path_;
    Descriptor file_;
};

std::optional<std::uint32_t> modeOf(const std::string& path)
{
    const std::optional<FileInfo> found = info(path);
    return found ? std::optional(found->mode) : std::nullopt;
}

void syncFolder(const std::string& path)
{
    // A bare file name may have an empty parent, which stands for the current folder.
    const Descriptor folder = openFile(path.empty() ? "." : path, O_RDONLY | O_DIRECTORY);
    if (::fsync(folder.get()) != 0 && errno != EINVAL) // EINVAL: a file system that has nothing to sync
        throwSystemError("write", path);
}

} // namespace

std::optional<FileInfo> info(const std::string& path, int* error) { return info(AT_FDCWD, path.c_str(), error); }

std::optional<FileInfo> info(int folder, const char* name, int* error)
{
    struct stat status;
    if (::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
        if (error)
            *error = errno;
        return std::nullopt;
    }
    FileInfo info;
    info.kind = kind(status.st_mode);
    info.device = status.st_dev;
    info.inode = status.st_ino;
    info.links = status.st_nlink;
    info.size = status.st_size;
    info.modifiedNanoseconds = nanoseconds(status.st_mtim);
    info.changedNanoseconds = nanoseconds(status.st_ctim);
    // Drops the file type, which `kind` holds, and keeps the permissions with the set-user-ID,
    // set-group-ID and sticky bits.
    info.mode = status.st_mode & 07777;
    info.owner = status.st_uid;
    return info;
}

bool leadsThroughLink(const std::string& path)
{
    open_how how = {};
    how.flags = O_PATH | O_CLOEXEC;
    how.resolve = RESOLVE_NO_SYMLINKS;
    // The kernel refuses with ELOOP as soon as it meets a link, so an open that succeeds proves
    // there is none. Other errors, such as a missing item, give false.
    if (Descriptor(static_cast<int>(::syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof how))))
        return false;
    if (errno != ENOSYS && errno != EPERM) // a sandbox says EPERM of calls that it doesn't know
        return errno == ELOOP;
    // Without that system call, the path is compared with its resolved form: a difference means
    // that a link was followed. A path that can't be resolved gives false.
    const std::optional<std::string> real = paths::real(path);
    return real && real != paths::standardized(path);
}

// A link whose target is missing counts as not existing, and so does an item that can't be reached
// for lack of rights.
bool exists(const std::string& path)
{
    struct stat status;
    return ::stat(path.c_str(), &status) == 0;
}

bool isFolder(const std::string& path)
{
    struct stat status;
    return ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::string read(const std::string& path, std::uint64_t limit)
{
    checkPlaceholder(path);
    const Descriptor file = openFile(path, O_RDONLY | O_NONBLOCK); // opening a named pipe would wait for a writer
    struct stat status;
    if (::fstat(file.get(), &status) != 0)
        throwSystemError("read", path);
    if (S_ISFIFO(status.st_mode))
        throwSystemError("read", path, EINVAL);
    if (status.st_size > 0 && static_cast<std::uint64_t>(status.st_size) > limit)
        throwSystemError("read", path, EFBIG);

    // The size is only a first guess: a file may grow meanwhile, and some say nothing of theirs.
    std::string bytes;
    std::size_t length = 0;
    // The extra byte leaves room for the read that finds the end. With 10 bytes, the buffer has
    // 11: the first read gets 10, the second gets 0, and nothing has to grow.
    bytes.resize(static_cast<std::size_t>(status.st_size) + 1);
    for (;;) {
        const ssize_t got = ::read(file.get(), bytes.data() + length, bytes.size() - length);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            throwSystemError("read", path);
        if (got == 0)
            break;
        length += static_cast<std::size_t>(got);
        // Checked again, since a file that grows or states size 0 passes the first check.
        if (length > limit)
            throwSystemError("read", path, EFBIG);
        // A full buffer must grow before the next read, because a read into no space returns 0 and
        // would look like the end. A file that states size 0 starts with 1 byte, then gets 65536,
        // then 131072.
        if (length == bytes.size())
            bytes.resize(std::max<std::size_t>(length * 2, 65536));
    }
    bytes.resize(length);
    return bytes;
}

void writeAtomically(const std::string& path, std::string_view bytes, std::uint32_t mode)
{
    const std::string target = paths::real(path).value_or(path); // a link stays, and what it leads to is replaced
    ReplacementFile replacement(target);
    replacement.fill(bytes, modeOf(target).value_or(mode));
    // The bytes must be on disk before the rename, or a crash could leave the new name with
    // incomplete content. The folder is synced last, since the rename itself is a change to the
    // folder.
    replacement.waitForDisk();
    replacement.takeItsPlace();
    syncFolder(paths::parent(target));
}

void writeQuickly(const std::string& path, std::string_view bytes, std::uint32_t mode)
{
    const std::string target = paths::real(path).value_or(path);
    ReplacementFile replacement(target);
    replacement.fill(bytes, modeOf(target).value_or(mode));
    // Other processes still see either the whole old file or the whole new one, because the rename
    // swaps them in one step.
    replacement.takeItsPlace();
}

void createFolders(const std::string& path, std::uint32_t mode)
{
    if (path.empty() || ::mkdir(path.c_str(), mode) == 0)
        return;
    int number = errno;
    // With only "/a" present, "/a/b/c" fails with ENOENT, the call for "/a/b" succeeds, and then
    // "c" is made. The comparison with the parent ends the recursion at a path that has none above
    // it.
    if (number == ENOENT && paths::parent(path) != path) {
        createFolders(paths::parent(path), mode);
        if (::mkdir(path.c_str(), mode) == 0)
            return;
        number = errno;
    }
    // Any failure is accepted if a folder is there in the end, so another process may create the
    // same one meanwhile. A link to a folder counts too.
    if (!isFolder(path))
        throwSystemError("create folder", path, number);
}

std::vector<std::string> contents(const std::string& folder)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(::opendir(folder.c_str()), &::closedir);
    if (!stream)
        throwSystemError("list", folder);
    std::vector<std::string> names;
    for (;;) {
        // A null entry means either the end or an error, and only `errno` tells them apart, so it
        // is cleared before each call.
        errno = 0;
        const dirent* entry = ::readdir(stream.get());
        if (!entry)
            break;
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..")
            names.emplace_back(name);
    }
    if (errno != 0)
        throwSystemError("list", folder);
    return names;
}

std::vector<std::string> contentsIfReadable(const std::string& folder)
{
    try {
        return contents(folder);
    } catch (const SystemError&) {
        return {};
    }
}

void remove(const std::string& path)
{
    std::error_code error;
    std::filesystem::remove_all(path, error);
    if (error)
        throwSystemError("remove", path, error.value());
}

void move(const std::string& from, const std::string& to)
{
    if (::rename(from.c_str(), to.c_str()) != 0)
        throwSystemError("move", concat(from, " to ", to));
}

std::string pathThrough(const Descriptor& item) { return concat("/proc/self/fd/", item.get()); }

std::string linkTarget(const std::string& path)
{
    std::string target(256, '\0');
    for (;;) {
        const ssize_t length = ::readlink(path.c_str(), target.data(), target.size());
        if (length < 0)
            throwSystemError("read link", path);
        // `readlink` cuts a long target without saying so. A result that fills the buffer may
        // therefore be incomplete: a target of exactly 256 bytes is read again with 512.
        if (static_cast<std::size_t>(length) < target.size()) {
            target.resize(static_cast<std::size_t>(length));
            return target;
        }
        target.resize(target.size() * 2);
    }
}

} // namespace files
} // namespace platform
