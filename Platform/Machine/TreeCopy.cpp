#include "Platform/Machine/TreeCopy.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <linux/fs.h>
#include <memory>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace platform::timemachine {
namespace {

constexpr int copyAttempts = 3;
constexpr std::size_t blockSize = 1 << 20;
/// File systems stamp changes by a clock that moves in steps: what changed within one of them may change again unseen.
constexpr std::int64_t clockStep = 20'000'000;
constexpr std::uint64_t bytesBetweenSpaceChecks = 16 << 20;

std::int64_t nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

std::int64_t nowInNanoseconds()
{
    timespec now;
    ::clock_gettime(CLOCK_REALTIME, &now);
    return nanoseconds(now);
}

/// The source would not show something. It is left out, and the copy goes on.
struct Unreadable {};

/// The names in a folder in the order in which the disk reads them fastest.
std::vector<std::string> namesInDiskOrder(int folder)
{
    const int own = ::openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(own < 0 ? nullptr : ::fdopendir(own), &::closedir);
    if (!stream)
        throw Unreadable();
    std::vector<std::pair<ino_t, std::string>> entries;
    errno = 0;
    while (const dirent* entry = ::readdir(stream.get())) {
        if (std::strcmp(entry->d_name, ".") != 0 && std::strcmp(entry->d_name, "..") != 0)
            entries.emplace_back(entry->d_ino, entry->d_name);
        errno = 0;
    }
    if (errno != 0)
        throw Unreadable();
    std::sort(entries.begin(), entries.end());
    std::vector<std::string> names;
    names.reserve(entries.size());
    for (auto& entry : entries)
        names.push_back(std::move(entry.second));
    return names;
}

/// Extended attributes of an open file or folder: the user's own and the access lists.
std::vector<std::pair<std::string, std::string>> attributesOf(int item)
{
    std::vector<std::pair<std::string, std::string>> attributes;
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
        if (size >= 0 && ::fgetxattr(item, name.c_str(), value.data(), value.size()) == size)
            attributes.emplace_back(name, std::move(value));
    }
    std::sort(attributes.begin(), attributes.end());
    return attributes;
}

/// A disk that cannot keep an attribute still gets the file.
void copyAttributes(int from, int to)
{
    for (const auto& [name, value] : attributesOf(from))
        ::fsetxattr(to, name.c_str(), value.data(), value.size(), 0);
}

ssize_t readBlock(int file, char* block, std::size_t size)
{
    std::size_t length = 0;
    while (length < size) {
        const ssize_t got = ::read(file, block + length, size - length);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            throw Unreadable();
        if (got == 0)
            break;
        length += static_cast<std::size_t>(got);
    }
    return static_cast<ssize_t>(length);
}

bool haveSameContents(int first, int second)
{
    std::vector<char> blocks(2 * blockSize);
    for (;;) {
        const ssize_t length = readBlock(first, blocks.data(), blockSize);
        if (readBlock(second, blocks.data() + blockSize, blockSize) != length ||
            std::memcmp(blocks.data(), blocks.data() + blockSize, static_cast<std::size_t>(length)) != 0)
            return false;
        if (length < static_cast<ssize_t>(blockSize))
            return true;
    }
}

bool haveSameFacts(const struct stat& a, const struct stat& b)
{
    const bool ownersCount = ::geteuid() == 0; // others own whatever they copy
    return (a.st_mode & S_IFMT) == (b.st_mode & S_IFMT) && a.st_size == b.st_size &&
           nanoseconds(a.st_mtim) == nanoseconds(b.st_mtim) && (S_ISLNK(a.st_mode) || a.st_mode == b.st_mode) &&
           (!ownersCount || (a.st_uid == b.st_uid && a.st_gid == b.st_gid));
}

std::string linkTarget(int folder, const char* name)
{
    std::string target(4096, '\0');
    const ssize_t length = ::readlinkat(folder, name, target.data(), target.size());
    if (length < 0)
        throw Unreadable();
    target.resize(static_cast<std::size_t>(length));
    return target;
}

class Copier {
public:
    Copier(const TreeCopy& copy, CopyRecord& made) : copy_(copy), made_(made) {}

    CopyProgress run()
    {
        const Descriptor source(::open(copy_.source.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!source)
            throw SystemError(errno, concat("cannot open ", copy_.source));
        root_ = openTarget(AT_FDCWD, copy_.target.c_str());
        const std::string place = copy_.target + copy_.place;
        files::createFolders(place, 0700);
        const Descriptor target = openTarget(AT_FDCWD, place.c_str());

        const struct stat status = begin(source.get());
        try {
            copyContents(source.get(), target.get());
        } catch (const Unreadable&) {
            throw SystemError(EACCES, concat("cannot list ", copy_.source));
        }
        finishFolder(source.get(), target.get(), status);
        return progress_;
    }

    std::int64_t measure()
    {
        const Descriptor source(::open(copy_.source.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!source)
            throw SystemError(errno, concat("cannot open ", copy_.source));
        begin(source.get());
        measureContents(source.get());
        return measured_;
    }

private:
    struct stat begin(int source)
    {
        struct stat status;
        if (::fstat(source, &status) != 0)
            throw SystemError(errno, concat("cannot read ", copy_.source));
        device_ = status.st_dev;
        sourcePath_ = copy_.source == "/" ? "" : copy_.source;
        placePath_ = copy_.place.empty() ? "" : copy_.place.substr(1);
        if (!copy_.earlier.empty())
            earlier_ = Descriptor(::open(copy_.earlier.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        return status;
    }

    void measureContents(int source)
    {
        std::vector<std::string> names;
        try {
            names = namesInDiskOrder(source);
        } catch (const Unreadable&) {
            return;
        }
        for (const std::string& name : names) {
            const Step step(*this, name);
            struct stat status;
            if (::fstatat(source, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
                continue;
            if (S_ISREG(status.st_mode) && !isInEarlier(source, name.c_str(), status) && !isLeftOut())
                measured_ += status.st_size;
            if (!S_ISDIR(status.st_mode) || status.st_dev != device_ || isLeftOut())
                continue;
            const Descriptor inner(::openat(source, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            if (inner)
                measureContents(inner.get());
        }
    }

    bool isInEarlier(int source, const char* name, const struct stat& status) const
    {
        if (!earlier_)
            return false;
        const std::optional<CopyRecord::Found> known = knownItem(files::identity(source, name).value_or(status.st_ino));
        struct stat copied;
        return ::fstatat(earlier_.get(), known ? known->path.c_str() : placePath_.c_str(), &copied,
                   AT_SYMLINK_NOFOLLOW) == 0 &&
               haveSameFacts(status, copied);
    }

    std::optional<CopyRecord::Found> knownItem(std::uint64_t identity) const
    {
        return copy_.earlierItems ? copy_.earlierItems->find(identity) : std::nullopt;
    }

    /// Names the item that is looked at, in both trees, for as long as it lives.
    class Step {
    public:
        Step(Copier& copier, const std::string& name)
            : copier_(copier), sourceLength_(copier.sourcePath_.size()), placeLength_(copier.placePath_.size())
        {
            copier.sourcePath_ += '/';
            copier.sourcePath_ += name;
            if (!copier.placePath_.empty())
                copier.placePath_ += '/';
            copier.placePath_ += name;
        }
        ~Step()
        {
            copier_.sourcePath_.resize(sourceLength_);
            copier_.placePath_.resize(placeLength_);
        }
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

    private:
        Copier& copier_;
        std::size_t sourceLength_;
        std::size_t placeLength_;
    };

    [[noreturn]] void failAtTarget(const char* action) const
    {
        const int number = errno;
        throw SystemError(number, concat("cannot ", action, " ", copy_.target, "/", placePath_));
    }

    Descriptor openTarget(int folder, const char* name) const
    {
        Descriptor opened(::openat(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!opened)
            failAtTarget("open");
        return opened;
    }

    void copyContents(int source, int target)
    {
        for (const std::string& name : namesInDiskOrder(source)) {
            const Step step(*this, name);
            try {
                copyItem(source, target, name.c_str());
            } catch (const Unreadable&) {
                ++progress_.unreadableItems;
            }
            if (copy_.onProgress)
                copy_.onProgress(progress_);
        }
    }

    void copyItem(int source, int target, const char* name)
    {
        struct stat status;
        if (::fstatat(source, name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
            if (errno != ENOENT)
                throw Unreadable();
            if (copy_.sourceIsFixed)
                throw SystemError(ENOENT, concat("cannot read ", sourcePath_));
            return; // deleted since the folder was listed
        }
        ++progress_.items;
        progress_.bytes += S_ISREG(status.st_mode) ? status.st_size : 0;
        if (S_ISDIR(status.st_mode))
            copyFolder(source, target, name, status);
        else if (S_ISREG(status.st_mode) || S_ISLNK(status.st_mode))
            copyFileOrLink(source, target, name, status);
    }

    bool isLeftOut() const { return copy_.leavesOut && copy_.leavesOut(sourcePath_); }

    void copyFolder(int source, int target, const char* name, const struct stat& status)
    {
        if (isLeftOut())
            return;
        const Descriptor from(::openat(source, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!from)
            throw Unreadable();
        if (::mkdirat(target, name, 0700) != 0)
            failAtTarget("create");
        const Descriptor to = openTarget(target, name);
        // Another file system's files belong to its own backups.
        if (status.st_dev == device_)
            copyContents(from.get(), to.get());
        finishFolder(from.get(), to.get(), status);
    }

    void finishFolder(int source, int target, const struct stat& status) const
    {
        copyAttributes(source, target);
        giveOwner(target, status);
        const timespec times[] = {status.st_atim, status.st_mtim};
        if (::fchmod(target, status.st_mode & 07777) != 0 || ::futimens(target, times) != 0)
            failAtTarget("write");
    }

    static void giveOwner(int item, const struct stat& status)
    {
        if (::geteuid() == 0 && ::fchown(item, status.st_uid, status.st_gid) != 0)
            return; // a disk without owners
    }

    void copyFileOrLink(int source, int target, const char* name, const struct stat& status)
    {
        const std::uint64_t identity = files::identity(source, name).value_or(status.st_ino);
        CopyRecord::Item item{identity, status.st_size, nanoseconds(status.st_mtim), changeToRemember(status)};

        const std::optional<CopyRecord::Found> known = knownItem(identity);
        const bool isSame =
            known &&
            (copy_.sourceIsFixed || (known->item.changed != 0 && known->item.changed == nanoseconds(status.st_ctim)));
        if (!isSame && isLeftOut())
            return;
        if (status.st_nlink > 1 && linkToTwin(target, name, item))
            return;
        if (earlier_ && linkToEarlier(source, target, name, status, known, isSame)) {
            ++progress_.linkedFiles;
        } else if (S_ISLNK(status.st_mode)) {
            copyLink(source, target, name, status);
        } else if (!copyFile(source, target, name, item)) {
            return;
        }
        made_.add(item, placePath_);
        if (status.st_nlink > 1)
            twins_.emplace(identity, placePath_);
    }

    static std::int64_t changeToRemember(const struct stat& status)
    {
        const std::int64_t changed = nanoseconds(status.st_ctim);
        return nowInNanoseconds() - changed < clockStep ? 0 : changed;
    }

    /// A file under several names is one file in the copy as well.
    bool linkToTwin(int target, const char* name, const CopyRecord::Item& item)
    {
        const auto twin = twins_.find(item.identity);
        if (twin == twins_.end() || ::linkat(root_.get(), twin->second.c_str(), target, name, 0) != 0)
            return false;
        made_.add(item, placePath_);
        return true;
    }

    bool linkToEarlier(int source, int target, const char* name, const struct stat& status,
        const std::optional<CopyRecord::Found>& known, bool isSame) const
    {
        const std::string& path = known ? known->path : placePath_;
        struct stat copied;
        if (::fstatat(earlier_.get(), path.c_str(), &copied, AT_SYMLINK_NOFOLLOW) != 0 ||
            !haveSameFacts(status, copied))
            return false;
        if (!isSame && !holdsTheSame(source, name, path, status))
            return false;
        return ::linkat(earlier_.get(), path.c_str(), target, name, 0) == 0;
    }

    bool holdsTheSame(int source, const char* name, const std::string& earlierPath, const struct stat& status) const
    {
        if (S_ISLNK(status.st_mode))
            return linkTarget(source, name) == linkTarget(earlier_.get(), earlierPath.c_str());
        const Descriptor live(::openat(source, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        const Descriptor copied(::openat(earlier_.get(), earlierPath.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
        if (!live || !copied || attributesOf(live.get()) != attributesOf(copied.get()))
            return false;
        struct stat after;
        return haveSameContents(live.get(), copied.get()) && ::fstat(live.get(), &after) == 0 &&
               nanoseconds(after.st_ctim) == nanoseconds(status.st_ctim);
    }

    void copyLink(int source, int target, const char* name, const struct stat& status)
    {
        if (::symlinkat(linkTarget(source, name).c_str(), target, name) != 0)
            failAtTarget("create");
        const timespec times[] = {status.st_atim, status.st_mtim};
        if (::utimensat(target, name, times, AT_SYMLINK_NOFOLLOW) != 0)
            failAtTarget("write");
        if (::geteuid() == 0 && ::fchownat(target, name, status.st_uid, status.st_gid, AT_SYMLINK_NOFOLLOW) != 0 &&
            errno != EPERM)
            failAtTarget("write");
        const std::string copied = concat(copy_.target, "/", placePath_);
        for (const std::string& attribute : files::attributeNames(sourcePath_))
            files::setAttribute(copied, attribute, files::attribute(sourcePath_, attribute).value_or(""));
        ++progress_.copiedFiles;
    }

    /// False: the file was deleted meanwhile.
    bool copyFile(int source, int target, const char* name, CopyRecord::Item& item)
    {
        const Descriptor from(::openat(source, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        if (!from && errno == ENOENT)
            return false;
        if (!from)
            throw Unreadable();
        const Descriptor to(::openat(target, name, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (!to)
            failAtTarget("create");

        struct stat before;
        struct stat after;
        bool isSteady = false;
        try {
            for (int attempt = 0; attempt < copyAttempts && !isSteady; ++attempt) {
                if (::fstat(from.get(), &before) != 0)
                    throw Unreadable();
                if (attempt > 0 && ::ftruncate(to.get(), 0) != 0)
                    failAtTarget("write");
                copyContentsOfFile(from.get(), to.get(), before.st_size);
                if (::fstat(from.get(), &after) != 0)
                    throw Unreadable();
                isSteady = nanoseconds(before.st_ctim) == nanoseconds(after.st_ctim) && before.st_size == after.st_size;
            }
        } catch (const Unreadable&) {
            ::unlinkat(target, name, 0);
            throw;
        }
        copyAttributes(from.get(), to.get());
        giveOwner(to.get(), before);
        const timespec times[] = {before.st_atim, before.st_mtim};
        if (::fchmod(to.get(), before.st_mode & 07777) != 0 || ::futimens(to.get(), times) != 0)
            failAtTarget("write");

        item.size = before.st_size;
        item.modified = nanoseconds(before.st_mtim);
        item.changed = isSteady ? changeToRemember(before) : 0;
        ++progress_.copiedFiles;
        progress_.copiedBytes += before.st_size;
        if (!isSteady)
            ++progress_.busyFiles;
        return true;
    }

    void copyContentsOfFile(int from, int to, off_t size)
    {
        requireSpace(static_cast<std::uint64_t>(size));
        if (canClone_ && ::ioctl(to, FICLONE, from) == 0)
            return;
        canClone_ = false;
        // Holes stay holes.
        off_t position = 0;
        while (position < size) {
            const off_t start = ::lseek(from, position, SEEK_DATA);
            if (start < 0 && errno == ENXIO)
                break;
            position = std::max<off_t>(start, position);
            const off_t end = start < 0 ? size : ::lseek(from, position, SEEK_HOLE);
            copyRange(from, to, position, std::min(end < 0 ? size : end, size));
            position = end < 0 ? size : end;
        }
        if (position < size && ::ftruncate(to, size) != 0)
            failAtTarget("write");
    }

    void copyRange(int from, int to, off_t position, off_t end)
    {
        block_.resize(blockSize);
        while (position < end) {
            const auto wanted = static_cast<std::size_t>(std::min<off_t>(end - position, blockSize));
            const ssize_t got = ::pread(from, block_.data(), wanted, position);
            if (got < 0 && errno == EINTR)
                continue;
            if (got < 0)
                throw Unreadable();
            if (got == 0)
                return; // shorter by now; the look afterwards notices
            writeBlock(to, static_cast<std::size_t>(got), position);
            position += got;
        }
    }

    void writeBlock(int to, std::size_t length, off_t position) const
    {
        std::size_t done = 0;
        while (done < length) {
            const ssize_t written =
                ::pwrite(to, block_.data() + done, length - done, position + static_cast<off_t>(done));
            if (written < 0 && errno != EINTR)
                failAtTarget("write");
            done += static_cast<std::size_t>(std::max<ssize_t>(written, 0));
        }
    }

    void requireSpace(std::uint64_t bytes)
    {
        if (copy_.keepsFree == 0)
            return;
        bytesSinceCheck_ += bytes;
        if (hasCheckedSpace_ && bytesSinceCheck_ < bytesBetweenSpaceChecks)
            return;
        struct statvfs space;
        if (::fstatvfs(root_.get(), &space) != 0)
            failAtTarget("read");
        if (static_cast<std::uint64_t>(space.f_bavail) * space.f_frsize < copy_.keepsFree + bytesSinceCheck_) {
            errno = ENOSPC;
            failAtTarget("write");
        }
        hasCheckedSpace_ = true;
        bytesSinceCheck_ = 0;
    }

    const TreeCopy& copy_;
    CopyRecord& made_;
    CopyProgress progress_;
    std::int64_t measured_ = 0;
    Descriptor root_;
    Descriptor earlier_;
    dev_t device_ = 0;
    std::string sourcePath_; // of the current item
    std::string placePath_;  // the same in the copies, without a leading slash
    std::unordered_map<std::uint64_t, std::string> twins_;
    std::vector<char> block_;
    std::uint64_t bytesSinceCheck_ = 0;
    bool hasCheckedSpace_ = false;
    bool canClone_ = true; // until the file system says otherwise
};

void removeContents(int folder)
{
    std::vector<std::string> names;
    try {
        names = namesInDiskOrder(folder);
    } catch (const Unreadable&) {
        return; // the folder's own removal says why
    }
    for (const std::string& name : names) {
        if (::unlinkat(folder, name.c_str(), 0) == 0 || (errno != EISDIR && errno != EPERM))
            continue;
        ::fchmodat(folder, name.c_str(), 0700, 0);
        const Descriptor inner(::openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (inner)
            removeContents(inner.get());
        ::unlinkat(folder, name.c_str(), AT_REMOVEDIR);
    }
}

} // namespace

CopyProgress TreeCopy::run(CopyRecord& made) const { return Copier(*this, made).run(); }

std::int64_t TreeCopy::measure() const
{
    CopyRecord none;
    return Copier(*this, none).measure();
}

void removeTree(const std::string& path)
{
    const std::optional<FileInfo> info = files::info(path);
    if (info && info->kind == FileInfo::Kind::folder)
        ::chmod(path.c_str(), 0700);
    const Descriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (folder)
        removeContents(folder.get());
    files::remove(path);
}

NewTree::~NewTree()
{
    try {
        if (!path_.empty())
            removeTree(path_);
    } catch (const SystemError&) {
        // Its name tells the next one who comes by that it is unfinished.
    }
}

void NewTree::takePlace(const std::string& place)
{
    files::move(path_, place);
    path_.clear();
}

} // namespace platform::timemachine
