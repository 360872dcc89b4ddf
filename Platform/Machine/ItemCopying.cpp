/*
 * Moves contents and metadata between two open items, and tests whether a copy still matches its
 * source. Contents must be written before `copyMetadata` runs, since a later write would change
 * the modification time that it sets. `copyMetadata` and `hasMetadataOf` both take the expected
 * mode from `modeOfCopy`; if they disagreed, a fresh copy would look changed. `FileContents`
 * reuses its buffers and remembers whether cloning works, so one object serves many files, one at
 * a time.
 */
#include "Platform/Machine/ItemCopying.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace platform::timemachine {
namespace {

/// File systems take timestamps from a coarse clock: a file that changed this recently can change again under the same
/// ctime.
constexpr std::int64_t clockStep = 20'000'000;

/// Extended attributes of an open file or folder: the user's own and the access lists.
std::vector<std::pair<std::string, std::string>> attributesOf(int item)
{
    std::vector<std::pair<std::string, std::string>> attributes;
    // Without a buffer the call only tells the size needed. Zero, for no attributes, and an error
    // both give an empty result.
    const ssize_t length = ::flistxattr(item, nullptr, 0);
    if (length <= 0)
        return attributes;
    std::string list(static_cast<std::size_t>(length), '\0');
    if (::flistxattr(item, list.data(), list.size()) != length)
        return attributes;
    for (const std::string& name : split(list, '\0')) {
        if (!name.starts_with("user.") && !name.starts_with("system.posix_acl_"))
            continue;
        const ssize_t size = ::fgetxattr(item, name.c_str(), nullptr, 0);
        std::string value(static_cast<std::size_t>(std::max<ssize_t>(size, 0)), '\0');
        // An empty value is kept, as both calls then return 0. A value whose size changes between
        // the two calls is left out.
        if (size >= 0 && ::fgetxattr(item, name.c_str(), value.data(), value.size()) == size)
            attributes.emplace_back(name, std::move(value));
    }
    // `areEqual` compares these lists as a whole, so the order in which a file system lists the
    // names mustn't matter.
    std::sort(attributes.begin(), attributes.end());
    return attributes;
}

// The mode depends on the owner that the copy really has. If a file with mode 04111 goes to
// another owner, the set-user-ID bit goes and the right to read comes: 0511. A folder also gets
// the right to search, without which its new owner couldn't reach its contents.
mode_t modeOfCopy(const struct stat& source, const struct stat& copy)
{
    mode_t mode = source.st_mode & ALLPERMS;
    if (copy.st_uid != source.st_uid)
        mode = (mode & ~mode_t{S_ISUID}) | (S_ISDIR(source.st_mode) ? S_IRUSR | S_IXUSR : S_IRUSR);
    if (copy.st_gid != source.st_gid)
        mode &= ~mode_t{S_ISGID};
    return mode;
}

/// Fewer than `size` bytes only at the end of the file.
std::size_t readChunk(int file, char* chunk, std::size_t size, off_t position)
{
    std::size_t length = 0;
    while (length < size) {
        const ssize_t got = ::pread(file, chunk + length, size - length, position + static_cast<off_t>(length));
        if (got == 0)
            break;
        // An interrupted call returns -1, which counts as 0 bytes below, so the loop repeats it at
        // the same position.
        if (got < 0 && errno != EINTR)
            throw Unreadable{errno};
        length += static_cast<std::size_t>(std::max<ssize_t>(got, 0));
    }
    return length;
}

void writeChunk(int file, const char* chunk, std::size_t size, off_t position)
{
    std::size_t length = 0;
    while (length < size) {
        const ssize_t written = ::pwrite(file, chunk + length, size - length, position + static_cast<off_t>(length));
        if (written < 0 && errno != EINTR)
            throw Unwritable{errno};
        length += static_cast<std::size_t>(std::max<ssize_t>(written, 0));
    }
}

} // namespace

// Dates before 1970 come out right too: -1 s and 500,000,000 ns wrap around as unsigned numbers
// and convert back to -500,000,000.
std::int64_t inNanoseconds(const timespec& time)
{
    // Unsigned, so that a date beyond the year 2262 wraps around instead of overflowing.
    return static_cast<std::int64_t>(
        static_cast<std::uint64_t>(time.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(time.tv_nsec));
}

struct stat statusOf(int item)
{
    struct stat status;
    if (::fstat(item, &status) != 0)
        throw Unreadable{errno};
    return status;
}

std::int64_t trustedChangeTime(const struct stat& status)
{
    timespec now;
    ::clock_gettime(CLOCK_REALTIME, &now);
    const std::int64_t changed = inNanoseconds(status.st_ctim);
    // A file changed 5 ms ago gives 0, one changed 30 ms ago its ctime. A ctime in the future, as
    // after the clock was set back, makes the difference negative and gives 0 as well.
    return inNanoseconds(now) - changed < clockStep ? 0 : changed;
}

Descriptor openForReading(int folder, const char* name)
{
    // Without O_NONBLOCK, opening a named pipe that nobody writes to would wait forever.
    // O_NOFOLLOW makes the call fail on a link instead of opening its target.
    return Descriptor(::openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
}

bool hasMetadataOf(const struct stat& copy, const struct stat& source)
{
    // Links are exempt from the mode test, since Linux gives them a fixed mode that can't be set.
    // A different owner counts as a mismatch only for root, because other users could never make
    // it match and would copy the file again each time.
    return (copy.st_mode & S_IFMT) == (source.st_mode & S_IFMT) && copy.st_size == source.st_size &&
           inNanoseconds(copy.st_mtim) == inNanoseconds(source.st_mtim) &&
           (S_ISLNK(copy.st_mode) || (copy.st_mode & ALLPERMS) == modeOfCopy(source, copy)) &&
           ((copy.st_uid == source.st_uid && copy.st_gid == source.st_gid) ||
               ::geteuid() != 0); // only root keeps owners
}

void copyMetadata(int from, int to, const struct stat& status)
{
    // A disk that can't keep an attribute still gets the file.
    for (const auto& [name, value] : attributesOf(from))
        ::fsetxattr(to, name.c_str(), value.data(), value.size(), 0);
    struct stat copy = status;
    // If the owner is refused, `copy` takes the target's actual status, from which `modeOfCopy`
    // then sees which bits to drop. Otherwise it stays equal to the source's.
    if (::fchown(to, status.st_uid, status.st_gid) != 0 && ::fstat(to, &copy) != 0)
        throw Unwritable{errno};
    const timespec times[] = {status.st_atim, status.st_mtim};
    // The mode has to follow the owner and the access lists: a change of owner can clear the
    // set-ID bits, and an access list rewrites the permission bits.
    if (::fchmod(to, modeOfCopy(status, copy)) != 0 || ::futimens(to, times) != 0)
        throw Unwritable{errno};
}

std::string readLink(int folder, const char* name)
{
    char target[PATH_MAX];
    const ssize_t length = ::readlinkat(folder, name, target, sizeof target);
    if (length < 0)
        throw Unreadable{errno == EINVAL ? ENOENT : errno}; // EINVAL: something else has taken the link's name
    // The call doesn't end the target with a zero byte, so the length has to be given.
    return {target, static_cast<std::size_t>(length)};
}

// Takes the stretches of data one by one. With 10 MiB of which 0 to 1 and 4 to 5 hold data, it
// copies these two, finds no data after 5, and extends the target to 10, which leaves the rest a
// hole.
void FileContents::copy(int from, int to, off_t size, const ChunkHandler& onChunk)
{
    // A clone shares the source's blocks, so `onChunk` isn't called for it. After one refusal,
    // later files are copied without another try.
    if (canClone_ && ::ioctl(to, FICLONE, from) == 0)
        return;
    canClone_ = false;
    off_t position = 0;
    while (position < size) {
        const off_t start = ::lseek(from, position, SEEK_DATA);
        if (start >= size || (start < 0 && errno == ENXIO))
            break;
        position = std::max(start, position);
        // If the file system can't search for data or holes, the rest of the file is copied as
        // data. The end is capped at `size`, as the file may have grown since its status was
        // taken.
        const off_t hole = start < 0 ? size : ::lseek(from, position, SEEK_HOLE);
        const off_t end = hole <= position ? size : std::min(hole, size);
        copyRange(from, to, position, end, onChunk);
        position = end;
    }
    // Only a hole at the end leaves `position` short of `size`: after data, the last write has
    // already set the length.
    if (position < size && ::ftruncate(to, size) != 0)
        throw Unwritable{errno};
}

void FileContents::copyRange(int from, int to, off_t position, off_t end, const ChunkHandler& onChunk)
{
    while (position < end) {
        const std::size_t wanted = std::min(static_cast<std::size_t>(end - position), chunkSize);
        const std::size_t got = readChunk(from, chunk_.data(), wanted, position);
        if (got == 0)
            return; // truncated meanwhile, which the caller sees by the file's change time
        // The number is what was really read, which can be less than `wanted` if the file has
        // shrunk.
        onChunk(static_cast<std::int64_t>(got));
        writeChunk(to, chunk_.data(), got, position);
        position += static_cast<off_t>(got);
    }
}

bool FileContents::areEqual(int first, int second, const std::function<void()>& onChunk)
{
    if (attributesOf(first) != attributesOf(second))
        return false;
    // Allocated at the first comparison, so an object that only copies needs one buffer.
    otherChunk_.resize(chunkSize);
    for (off_t position = 0;; position += chunkSize) {
        const std::size_t length = readChunk(first, chunk_.data(), chunkSize, position);
        if (readChunk(second, otherChunk_.data(), chunkSize, position) != length ||
            std::memcmp(chunk_.data(), otherChunk_.data(), length) != 0)
            return false;
        // Both files end here, as their lengths in this chunk are equal. A file of exactly 1 MiB
        // takes a second round, which reads 0 bytes from each.
        if (length < chunkSize)
            return true;
        onChunk();
    }
}

} // namespace platform::timemachine
