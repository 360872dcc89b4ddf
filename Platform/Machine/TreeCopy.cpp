#include "Platform/Machine/TreeCopy.h"

#include "Platform/Disks/RemoveTree.h"
#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/ItemCopying.h"
#include "Platform/Machine/SourceWalk.h"

#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <set>
#include <unistd.h>
#include <unordered_map>

namespace platform::timemachine {
namespace {

constexpr int copyAttempts = 3;
/// File systems take timestamps from a coarse clock: a file that changed this recently can change again under the same
/// ctime.
constexpr std::int64_t clockStep = 20'000'000;
constexpr std::int64_t bytesBetweenChecks = 1 << 20; // of the free space, and for a request to stop
constexpr std::int64_t bytesOfAnItem = 4096;

/// The ctime for the record, or 0 if it wouldn't show the file's next change.
std::int64_t trustedChangeTime(const struct stat& status)
{
    timespec now;
    ::clock_gettime(CLOCK_REALTIME, &now);
    const std::int64_t changed = inNanoseconds(status.st_ctim);
    return inNanoseconds(now) - changed < clockStep ? 0 : changed;
}

CopyRecord::Item recordOf(const struct stat& status, std::uint64_t identity)
{
    return {identity, status.st_size, inNanoseconds(status.st_mtim), trustedChangeTime(status), status.st_mode};
}

struct stat statusOf(int source)
{
    struct stat status;
    if (::fstat(source, &status) != 0)
        throw Unreadable{errno};
    return status;
}

Descriptor openForReading(int folder, const char* name)
{
    return Descriptor(::openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
}

/// Whether the item was deleted or replaced by another kind of item after its folder was listed.
bool hasVanished(const Unreadable& failure)
{
    return failure.error == ENOENT || failure.error == ENOTDIR || failure.error == ELOOP || failure.error == ENXIO;
}

class Copier {
public:
    explicit Copier(const TreeCopy& copy) : copy_(copy), walk_(copy) {}

    CopyResult run()
    {
        files::createFolders(copy_.target + copy_.place, 0700);
        try {
            targetRoot_ = openTarget(AT_FDCWD, copy_.target.c_str());
            const Descriptor place = openTarget(AT_FDCWD, (copy_.target + copy_.place).c_str());
            copyEntries(walk_.root(), place.get(), SourceWalk::list(walk_.root()));
            copyMetadata(walk_.root(), place.get(), statusOf(walk_.root()));
            while (copy_.changedMeanwhile && copyAgain(copy_.changedMeanwhile(result_.record))) {
            }
        } catch (const Unreadable& failure) {
            throw SystemError(failure.error, concat("cannot read ", copy_.source));
        } catch (const Unwritable& failure) {
            failAtTarget(failure);
        }
        result_.record.removeReplaced(replacements_); // only now: the shorter a pass, the less changes during it
        return std::move(result_);
    }

private:
    [[noreturn]] void failAtTarget(const Unwritable& failure) const
    {
        throw SystemError(failure.error, concat("cannot write ", copy_.target, "/", walk_.copyPath()));
    }

    static Descriptor openTarget(int folder, const char* name)
    {
        Descriptor opened = disks::openSubfolder(folder, name);
        if (!opened)
            throw Unwritable{errno};
        return opened;
    }

    // MARK: The walk

    void copyEntries(int source, int target, const std::vector<disks::FolderEntry>& entries)
    {
        for (const disks::FolderEntry& entry : entries) {
            const SourceWalk::Step step(walk_, entry.name);
            try {
                copyItem(source, target, entry);
            } catch (const Unreadable& failure) {
                // A snapshot holds only what could be read: a failure there is damage, and must not pass for a backup.
                if (!copy_.exclusions)
                    throw SystemError(failure.error, concat("cannot read ", walk_.sourcePath()));
                if (!hasVanished(failure))
                    result_.leftOut[walk_.sourcePath()] = failure.error;
            } catch (const Unwritable& failure) {
                failAtTarget(failure);
            }
            reportProgress();
        }
    }

    void copyItem(int source, int target, const disks::FolderEntry& entry)
    {
        const std::optional<SourceWalk::Item> item = walk_.examine(source, entry);
        if (!item)
            return;
        ++result_.progress.items;
        if (S_ISDIR(item->status.st_mode))
            copyFolder(source, target, entry.name.c_str(), item->status);
        else
            copyFileOrLink(source, target, entry.name.c_str(), *item);
    }

    void copyFolder(int source, int target, const char* name, const struct stat& status)
    {
        const Descriptor from = disks::openSubfolder(source, name);
        if (!from)
            throw Unreadable{errno};
        const std::vector<disks::FolderEntry> entries = SourceWalk::list(from.get());
        willWrite(bytesOfAnItem);
        if (::mkdirat(target, name, 0700) != 0)
            throw Unwritable{errno};
        result_.record.add({.mode = status.st_mode}, walk_.copyPath());
        const Descriptor to = openTarget(target, name);
        copyEntries(from.get(), to.get(), entries);
        copyMetadata(from.get(), to.get(), status);
    }

    // MARK: Further passes

    /// False if there is nothing to do.
    bool copyAgain(const ChangedPaths& changes)
    {
        std::set<std::string, std::less<>> replaced; // in this pass
        const auto isReplaced = [&](std::string_view path) { return replaced.contains(path); };
        hardLinks_.clear(); // those copies may be out of date now
        for (const auto& [path, isWhole] : changes) {
            const std::string relative = path.substr(walk_.sourcePath().size() + 1);
            const std::string folder = isWhole ? paths::parent(relative) : relative;
            const SourceWalk::Step step(walk_, folder);
            if (anyAtOrAbove(walk_.copyPath(), isReplaced))
                continue;
            // Either folder is missing if it is excluded, or has moved. The move is a change of its own.
            const Descriptor source = disks::openFolderBelow(walk_.root(), folder);
            const Descriptor target = disks::openFolderBelow(targetRoot_.get(), walk_.copyPath());
            if (!source || !target)
                continue;
            if (isWhole)
                replaced.insert(replaceItem(source.get(), target.get(), paths::lastComponent(relative)));
            copyMetadata(source.get(), target.get(), statusOf(source.get()));
        }
        return !changes.empty();
    }

    /// Returns the item's path in the copy.
    std::string replaceItem(int source, int target, const std::string& name)
    {
        if (::fchmod(target, 0700) != 0)
            throw Unwritable{errno};
        disks::removeTree(concat("/proc/self/fd/", target, "/", name));
        const std::string path = concat(walk_.sourcePath(), "/", name);
        std::erase_if(result_.leftOut, [&](const auto& item) { return paths::isInside(item.first, path); });
        const std::size_t recorded = result_.record.size();
        copyEntries(source, target, {{.name = name, .mayBeFolder = true}});
        const SourceWalk::Step step(walk_, name);
        replacements_[walk_.copyPath()] = recorded;
        return walk_.copyPath();
    }

    // MARK: Files and links

    void copyFileOrLink(int source, int target, const char* name, const SourceWalk::Item& item)
    {
        const auto first = hardLinks_.find(item.identity);
        const bool isLinked = first != hardLinks_.end() && linkWithinCopy(first->second.path, target, name);
        const CopyRecord::Item made = isLinked ? first->second.item : linkOrCopy(source, target, name, item);
        result_.record.add(made, walk_.copyPath());
        if (item.status.st_nlink > 1)
            hardLinks_.try_emplace(item.identity, FirstLink{made, walk_.copyPath()});
    }

    bool linkWithinCopy(const std::string& path, int target, const char* name) const
    {
        const DeepPath existing(targetRoot_.get(), path);
        return ::linkat(existing.folder(), existing.rest(), target, name, 0) == 0;
    }

    CopyRecord::Item linkOrCopy(int source, int target, const char* name, const SourceWalk::Item& item)
    {
        CopyRecord::Item made = recordOf(item.status, item.identity);
        const std::optional<EarlierCopy::File> earlier = walk_.earlier().find(item.earlierPath, item.status);
        const bool isSame = earlier && (item.isUnchanged || hasSameContents(source, name, item.status, *earlier));
        if (isSame && ::linkat(earlier->folder, earlier->name.c_str(), target, name, 0) == 0)
            return made;
        willWrite(bytesOfAnItem);
        if (S_ISLNK(item.status.st_mode))
            copyLink(source, target, name, item.status);
        else
            made = copyFile(source, target, name, item.identity);
        made.hasOtherContents = earlier && !isSame;
        ++result_.progress.copiedFiles;
        return made;
    }

    bool hasSameContents(int source, const char* name, const struct stat& status, const EarlierCopy::File& earlier)
    {
        try {
            if (S_ISLNK(status.st_mode))
                return readLink(source, name) == readLink(earlier.folder, earlier.name.c_str());
            const Descriptor file = openSource(source, name);
            const Descriptor copy = openForReading(earlier.folder, earlier.name.c_str());
            return copy && contents_.areEqual(file.get(), copy.get()) &&
                   inNanoseconds(statusOf(file.get()).st_ctim) == inNanoseconds(status.st_ctim);
        } catch (const Unreadable&) {
            return false; // it may be the earlier copy that is damaged
        }
    }

    void copyLink(int source, int target, const char* name, const struct stat& status) const
    {
        const timespec times[] = {status.st_atim, status.st_mtim};
        if (::symlinkat(readLink(source, name).c_str(), target, name) != 0 ||
            ::utimensat(target, name, times, AT_SYMLINK_NOFOLLOW) != 0)
            throw Unwritable{errno};
        if (::geteuid() == 0 && ::fchownat(target, name, status.st_uid, status.st_gid, AT_SYMLINK_NOFOLLOW) != 0 &&
            errno != EPERM)
            throw Unwritable{errno};
        try {
            const std::string copy = concat(copy_.target, "/", walk_.copyPath());
            for (const std::string& attribute : files::attributeNames(walk_.sourcePath()))
                files::setAttribute(copy, attribute, files::attribute(walk_.sourcePath(), attribute).value_or(""));
        } catch (const SystemError&) {
            // The link has vanished, or its path is too long to have attributes.
        }
    }

    Descriptor openSource(int folder, const char* name) const
    {
        Descriptor file = openForReading(folder, name);
        if (!file)
            throw Unreadable{errno};
        if (!S_ISREG(statusOf(file.get()).st_mode))
            throw Unreadable{ENOENT};
        // A write through a memory mapping updates the file's times only if it dirties a clean page. Starting writeback
        // cleans the pages, so that any write that this copy misses is noticed by the next one.
        if (copy_.exclusions)
            ::sync_file_range(file.get(), 0, 0, SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE);
        return file;
    }

    /// A file that changes during every attempt is kept as the last attempt found it.
    CopyRecord::Item copyFile(int source, int target, const char* name, std::uint64_t identity)
    {
        const Descriptor from = openSource(source, name);
        const Descriptor to(::openat(target, name, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (!to)
            throw Unwritable{errno};
        struct stat before;
        CopyRecord::Item made;
        bool isSteady = false;
        try {
            for (int attempt = 0; attempt < copyAttempts && !isSteady; ++attempt) {
                if (attempt > 0 && ::ftruncate(to.get(), 0) != 0)
                    throw Unwritable{errno};
                before = statusOf(from.get());
                made = recordOf(before, identity);
                contents_.copy(from.get(), to.get(), before.st_size, [this](std::int64_t bytes) { willWrite(bytes); });
                const struct stat after = statusOf(from.get());
                isSteady =
                    inNanoseconds(before.st_ctim) == inNanoseconds(after.st_ctim) && before.st_size == after.st_size;
            }
        } catch (const Unreadable&) {
            ::unlinkat(target, name, 0);
            throw;
        }
        copyMetadata(from.get(), to.get(), before);
        result_.progress.copiedBytes += before.st_size;
        if (!isSteady)
            made.changed = 0;
        return made;
    }

    void willWrite(std::int64_t bytes)
    {
        uncheckedBytes_ += bytes;
        if (uncheckedBytes_ < bytesBetweenChecks)
            return;
        uncheckedBytes_ = 0;
        if (copy_.keepsFree.bytes > 0 && !(copy_.keepsFree + Space{bytes, 0}).fitsIn(freeSpace(copy_.target)))
            throw Unwritable{ENOSPC};
        reportProgress();
    }

    void reportProgress() const
    {
        if (copy_.onProgress)
            copy_.onProgress(result_.progress);
    }

    /// The first name under which a file with several hard links was copied.
    struct FirstLink {
        CopyRecord::Item item;
        std::string path;
    };

    const TreeCopy& copy_;
    SourceWalk walk_;
    FileContents contents_;
    Descriptor targetRoot_;
    std::unordered_map<std::uint64_t, FirstLink> hardLinks_; // by identity
    CopyRecord::Replacements replacements_;
    std::int64_t uncheckedBytes_ = 0;
    CopyResult result_;
};

} // namespace

CopyResult TreeCopy::run() const { return Copier(*this).run(); }

} // namespace platform::timemachine
