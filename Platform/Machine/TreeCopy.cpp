/*
 * Builds a copy of a folder that shares unchanged files with an earlier copy through hard links
 * and writes the rest anew. The first pass descends with open folder descriptors: each entry
 * becomes a new folder, a link or fresh data, and is recorded under its path in the copy. Further
 * passes replace single items or refresh folder metadata until a callback reports no more changes.
 * `Unreadable` normally costs one item of a live source, while `Unwritable` ends the copy. Paths
 * in errors and in the record come from the walk's position, so they are right only while the
 * matching `Step` is alive.
 */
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
constexpr std::int64_t bytesBetweenChecks = 1 << 20; // of the free space, and for a request to stop
// Charged for each new folder, link or file besides its data, so that small items reach the check
// too: 256 of them make up the 1,048,576 bytes above.
constexpr std::int64_t bytesOfAnItem = 4096;

CopyRecord::Item recordOf(const struct stat& status, std::uint64_t identity)
{
    return {identity, status.st_size, inNanoseconds(status.st_mtim), trustedChangeTime(status), status.st_mode};
}

/// Whether the item was deleted or replaced by another kind of item after its folder was listed.
bool hasVanished(const Unreadable& failure)
{
    // With O_NOFOLLOW, ELOOP means that a symbolic link now has the name; ENOTDIR means that a
    // folder has become something else, and ENXIO can come from a socket.
    return failure.error == ENOENT || failure.error == ENOTDIR || failure.error == ELOOP || failure.error == ENXIO;
}

class Copier {
public:
    explicit Copier(const TreeCopy& copy) : copy_(copy), walk_(copy, [this] { reportProgress(); }) {}

    // Can run only once per object, since the result is moved out at the end. Failures that reach
    // the handlers here concern the roots or a further pass; those of single items are dealt with
    // in `copyEntries`.
    CopyResult run()
    {
        files::createFolders(copy_.target + copy_.place, 0700);
        try {
            targetRoot_ = openTarget(AT_FDCWD, copy_.target.c_str());
            const Descriptor place = openTarget(AT_FDCWD, (copy_.target + copy_.place).c_str());
            copyEntries(walk_.root(), place.get(), SourceWalk::list(walk_.root()));
            // Metadata follows the contents at every level, because creating entries changes a
            // folder's modification time and a read-only mode would hinder it.
            copyMetadata(walk_.root(), place.get(), statusOf(walk_.root()));
            // Each round hands over the record so far and copies what the callback names. An empty
            // answer ends the loop, as does the lack of a callback.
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
    // Must be called while the failing item's `Step` is alive, since the message takes its path
    // from the walk. As a `SystemError` the failure then passes the handlers of the enclosing
    // folders, which would otherwise name the wrong item.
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
            // Declared outside the `try`, so that the handlers below still see this entry's path.
            const SourceWalk::Step step(walk_, entry.name);
            try {
                copyItem(source, target, entry);
            } catch (const Unreadable& failure) {
                // A snapshot holds only what could be read: a failure there is damage, and must not pass for a backup.
                if (!copy_.exclusions)
                    throw SystemError(failure.error, concat("cannot read ", walk_.sourcePath()));
                // An item deleted since the listing is no gap in the backup, so it isn't reported.
                // Other errors are noted and the walk goes on with the next entry.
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
        // The source folder is opened and listed before anything is made, so one that can't be
        // read leaves no empty folder in the copy.
        const std::vector<disks::FolderEntry> entries = SourceWalk::list(from.get());
        willWrite(bytesOfAnItem);
        // Writable for the owner whatever the source's mode is, or the contents could not be
        // added; `copyMetadata` sets the final mode at the end.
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
        // Holds paths in the copy. The map of changes is sorted, so a folder comes before what
        // lies below it, and changes inside a folder just replaced are skipped.
        std::set<std::string, std::less<>> replaced; // in this pass
        const auto isReplaced = [&](std::string_view path) { return replaced.contains(path); };
        hardLinks_.clear(); // those copies may be out of date now
        for (const auto& [path, isWhole] : changes) {
            // With the source "/src", "/src/docs/a.txt" becomes "docs/a.txt". As a whole item it
            // is replaced within "docs"; otherwise the path itself names the folder to refresh.
            // Each path must lie below the root, as the slash after it is cut off too.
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
            // Needed after a replacement as well, which has set the folder's mode to 0700 and
            // changed its modification time.
            copyMetadata(source.get(), target.get(), statusOf(source.get()));
        }
        // True even if every change was skipped, so the callback is asked once more.
        return !changes.empty();
    }

    /// Returns the item's path in the copy.
    std::string replaceItem(int source, int target, const std::string& name)
    {
        // The folder got its final mode in an earlier pass, and that may forbid the owner to
        // change entries.
        if (::fchmod(target, 0700) != 0)
            throw Unwritable{errno};
        // Going through the descriptor reaches the folder that is already open, without resolving
        // its path again.
        disks::removeTree(concat("/proc/self/fd/", target, "/", name));
        const std::string path = concat(walk_.sourcePath(), "/", name);
        // What was reported about the old item and anything below it no longer holds; copying it
        // again reports afresh.
        std::erase_if(result_.leftOut, [&](const auto& item) { return paths::isInside(item.first, path); });
        std::erase_if(result_.torn, [&](const std::string& file) { return paths::isInside(file, path); });
        // Taken before copying, to tell entries of the old item from those added now. If the item
        // is replaced again in a later pass, the larger count overwrites this one.
        const std::size_t recorded = result_.record.size();
        copyEntries(source, target, {{.name = name, .mayBeFolder = true}});
        // `copyEntries` has already left its own `Step` for this name, so the walk has to enter it
        // again to give the item's path.
        const SourceWalk::Step step(walk_, name);
        replacements_[walk_.copyPath()] = recorded;
        return walk_.copyPath();
    }

    // MARK: Files and links

    void copyFileOrLink(int source, int target, const char* name, const SourceWalk::Item& item)
    {
        // Later names of a file are linked to the copy made in this run, which keeps them one file
        // there. If that fails, the name is handled like a first one.
        const auto first = hardLinks_.find(item.identity);
        const bool isLinked =
            first != hardLinks_.end() && linkWithinCopy(first->second.path, source, target, name, item);
        CopyRecord::Item made = isLinked ? first->second.item : linkOrCopy(source, target, name, item);
        if (!copy_.exclusions)
            made.changed = item.liveChange;
        result_.record.add(made, walk_.copyPath());
        if (isLinked && result_.torn.contains(concat("/", first->second.path)))
            result_.torn.insert(walk_.sourcePath());
        // A file that can take no more links has been copied once more, and further names are linked to the new copy.
        if (item.status.st_nlink > 1 && !isLinked)
            hardLinks_.insert_or_assign(item.identity, FirstLink{made, walk_.copyPath()});
    }

    // An equal identity is proof enough only where the walk can trust identities; elsewhere the
    // copy itself is compared with the source first.
    bool linkWithinCopy(const std::string& path, int source, int target, const char* name, const SourceWalk::Item& item)
    {
        const DeepPath existing(targetRoot_.get(), path);
        return (walk_.canTrustIdentities() || isCopy(existing, source, name, item)) &&
               linkCopy(existing.folder(), existing.rest(), target, name);
    }

    /// On a share whose server maps all users to one, the copies belong to somebody else, and the kernel
    /// (fs.protected_hardlinks) lets nobody link somebody else's file without the right to read and write it. The
    /// server lets its mode be changed, though.
    static bool linkCopy(int folder, const char* copy, int target, const char* name)
    {
        constexpr mode_t needed = S_IRUSR | S_IWUSR;
        if (::linkat(folder, copy, target, name, 0) == 0)
            return true;
        struct stat status;
        // errno is tested first, while it still holds the error of `linkat`. Only a regular file
        // that lacks one of the two rights is worth a second attempt; otherwise the caller copies.
        if (errno != EPERM || ::fstatat(folder, copy, &status, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISREG(status.st_mode) ||
            (status.st_mode & needed) == needed)
            return false;
        // A copy with mode 0444 becomes 0644 for the moment of linking and then 0444 again. All
        // names share the inode, so the change shows in earlier backups too; that is why failing
        // to restore it ends the copy instead of returning false.
        const mode_t mode = status.st_mode & ALLPERMS;
        if (::fchmodat(folder, copy, mode | needed, AT_SYMLINK_NOFOLLOW) != 0)
            return false;
        const bool isLinked = ::linkat(folder, copy, target, name, 0) == 0;
        if (::fchmodat(folder, copy, mode, AT_SYMLINK_NOFOLLOW) != 0)
            throw Unwritable{errno};
        return isLinked;
    }

    // Goes from cheap to costly: metadata first, then whether the copy is itself a link to the
    // matching earlier file, which the same inode shows, and only then the contents.
    bool isCopy(const DeepPath& existing, int source, const char* name, const SourceWalk::Item& item)
    {
        struct stat copy;
        if (::fstatat(existing.folder(), existing.rest(), &copy, AT_SYMLINK_NOFOLLOW) != 0 ||
            !hasMetadataOf(copy, item.status))
            return false;
        const SourceWalk::Match earlier = walk_.findEarlier(source, name, item, false);
        return (earlier.file && earlier.file->status.st_ino == copy.st_ino) ||
               walk_.hasContentsOf(existing.folder(), existing.rest(), source, name, item.status);
    }

    CopyRecord::Item linkOrCopy(int source, int target, const char* name, const SourceWalk::Item& item)
    {
        // Describes the item as examined. `copyFile` replaces it with the state that was really
        // read, which may be newer.
        CopyRecord::Item made = recordOf(item.status, item.identity);
        const SourceWalk::Match earlier = walk_.findEarlier(source, name, item);
        // A match that can't be linked, for instance because it has reached the file system's
        // limit of links, is copied like a new file.
        if (!earlier.file || !linkCopy(earlier.file->folder, earlier.file->name.c_str(), target, name)) {
            willWrite(bytesOfAnItem);
            if (S_ISLNK(item.status.st_mode))
                copyLink(source, target, name, item.status);
            else
                made = copyFile(source, target, name, item.identity);
            ++result_.progress.copiedFiles;
        }
        made.hasOtherContents = earlier.hasOtherContents;
        return made;
    }

    void copyLink(int source, int target, const char* name, const struct stat& status) const
    {
        const timespec times[] = {status.st_atim, status.st_mtim};
        if (::symlinkat(readLink(source, name).c_str(), target, name) != 0 ||
            ::utimensat(target, name, times, AT_SYMLINK_NOFOLLOW) != 0)
            throw Unwritable{errno};
        // Only root can give files away, so others skip this, and a file system that refuses with
        // EPERM is accepted.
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

    /// A file that changes during every attempt is kept as the last attempt found it.
    CopyRecord::Item copyFile(int source, int target, const char* name, std::uint64_t identity)
    {
        const Descriptor from = walk_.openFile(source, name);
        // O_EXCL guarantees a new file: opening an existing name could overwrite data that earlier
        // backups share through hard links. Mode 0600 keeps the contents private until the
        // metadata is set.
        const Descriptor to(::openat(target, name, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (!to)
            throw Unwritable{errno};
        struct stat before;
        CopyRecord::Item made;
        bool isSteady = false;
        try {
            for (int attempt = 0; attempt < copyAttempts && !isSteady; ++attempt) {
                // A shorter second version would otherwise keep the tail of the first.
                if (attempt > 0 && ::ftruncate(to.get(), 0) != 0)
                    throw Unwritable{errno};
                before = statusOf(from.get());
                made = recordOf(before, identity);
                contents_.copy(from.get(), to.get(), before.st_size, [this](std::int64_t bytes) { willWrite(bytes); });
                const struct stat after = statusOf(from.get());
                // Writing to a file or changing its attributes sets its ctime, so equal values
                // around the copying mean that the contents belong to one state.
                isSteady =
                    inNanoseconds(before.st_ctim) == inNanoseconds(after.st_ctim) && before.st_size == after.st_size;
            }
        } catch (const Unreadable&) {
            ::unlinkat(target, name, 0);
            // Without its half-written file the item is simply missing, and `copyEntries` decides
            // whether to report it or to end the copy.
            throw;
        }
        copyMetadata(from.get(), to.get(), before);
        result_.progress.copiedBytes += before.st_size;
        if (!isSteady) {
            // Zero stands for a change time that proves nothing, so the record doesn't vouch for
            // contents mixed from several states.
            made.changed = 0;
            result_.torn.insert(walk_.sourcePath());
        }
        return made;
    }

    // Called before the bytes are written, also from within large files. After 1,000,000 unchecked
    // bytes, another 48,576 trigger the check and the progress report, through which a caller can
    // stop the copy by throwing.
    void willWrite(std::int64_t bytes)
    {
        uncheckedBytes_ += bytes;
        if (uncheckedBytes_ < bytesBetweenChecks)
            return;
        uncheckedBytes_ = 0;
        // Without a reserve the file system's own ENOSPC has to do. With one, the same error is
        // raised before the bytes at hand would eat into it.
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
    // Its callback reads `result_`, which is constructed later, so it must not be called before
    // the constructor is done.
    SourceWalk walk_;
    FileContents contents_;
    Descriptor targetRoot_;
    std::unordered_map<std::uint64_t, FirstLink> hardLinks_; // by identity
    // By path in the copy: how many entries the record had before the item was last replaced.
    CopyRecord::Replacements replacements_;
    std::int64_t uncheckedBytes_ = 0;
    CopyResult result_;
};

} // namespace

CopyResult TreeCopy::run() const { return Copier(*this).run(); }

} // namespace platform::timemachine
