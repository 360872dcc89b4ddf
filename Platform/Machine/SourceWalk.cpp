#include "Platform/Machine/SourceWalk.h"

#include "Platform/Disks/KernelMounts.h"
#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Exclusions.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <numeric>
#include <utility>

namespace platform::timemachine {
namespace {

/// A large file, such as an encrypted container, may change every hour and keep its date. To compare it with the
/// version in each backup would take hours.
constexpr std::size_t mostComparedVersions = 2;

/// Looking up one file by its name takes about as long as listing this much of a folder, by the folder's own size.
constexpr off_t listedBytesPerLookUp = 512;

std::unordered_map<std::string_view, CopyRecord::Item> itemsByPath(const CopyRecord* record)
{
    std::unordered_map<std::string_view, CopyRecord::Item> items;
    for (std::size_t index = 0; record && index < record->size(); ++index)
        items.emplace((*record)[index].path, (*record)[index].item);
    return items;
}

/// When the file at `path` was last changed; 0 if that is unknown.
std::int64_t changeAt(const std::unordered_map<std::string_view, CopyRecord::Item>& items, std::string_view path)
{
    const auto item = items.find(path);
    return item == items.end() ? 0 : item->second.changed;
}

} // namespace

SourceWalk::SourceWalk(const TreeCopy& copy, std::function<void()> whileComparing)
    : copy_(copy),
      whileComparing_(std::move(whileComparing)),
      exclusions_(copy.exclusions),
      root_(disks::openSubfolder(AT_FDCWD, copy.source.c_str())),
      hasLastingIdentities_(files::hasLastingIdentities(copy.source)),
      sourcePath_(copy.source == "/" ? "" : copy.source),
      copyPath_(copy.place.empty() ? "" : copy.place.substr(1))
{
    int error = 0;
    const std::optional<FileInfo> info = files::info(copy.source + "/.", &error);
    if (!root_ || !info)
        throw SystemError(info ? EACCES : error, concat("cannot open ", copy.source));
    device_ = info->device;
    const std::string home = machine::dataVolumeFolder().substr(1);
    earlier_.emplace_back(copy.earlier, home);
    for (const std::string& further : copy.furtherEarlier)
        earlier_.emplace_back(further, home);
    if (!hasLastingIdentities_) {
        earlierItems_ = itemsByPath(copy.earlierItems);
        liveItems_ = itemsByPath(copy.liveItems);
    }
}

SourceWalk::Step::Step(SourceWalk& walk, std::string_view relativePath)
    : walk_(walk), sourceLength_(walk.sourcePath_.size()), copyLength_(walk.copyPath_.size())
{
    if (relativePath.empty())
        return;
    walk.sourcePath_.append("/").append(relativePath);
    walk.copyPath_.append(copyLength_ == 0 ? "" : "/").append(relativePath);
}

SourceWalk::Step::~Step()
{
    walk_.sourcePath_.resize(sourceLength_);
    walk_.copyPath_.resize(copyLength_);
}

/// `Exclusions::covers` and `excludesItem` have the same rules for a path.
std::optional<SourceWalk::Item> SourceWalk::examine(int folder, const disks::FolderEntry& entry) const
{
    const char* const name = entry.name.c_str();
    if (exclusions_ && exclusions_->hasPlace(sourcePath_))
        return std::nullopt;
    if (exclusions_ && isTooDeep(sourcePath_))
        throw Unreadable{ENAMETOOLONG};
    if (exclusions_ && entry.mayBeFolder && disks::isForeignMount(folder, name, device_))
        throw Unreadable{EXDEV};
    Item item{.earlierPath = copyPath_};
    if (::fstatat(folder, name, &item.status, AT_SYMLINK_NOFOLLOW) != 0)
        throw Unreadable{errno};
    const mode_t mode = item.status.st_mode;
    if (!S_ISDIR(mode) && !S_ISREG(mode) && !S_ISLNK(mode))
        return std::nullopt;

    if (!S_ISDIR(mode)) {
        item.identity = files::identity(folder, name).value_or(item.status.st_ino);
        const auto known = copy_.earlierItems ? copy_.earlierItems->find(item.identity) : std::nullopt;
        if (hasLastingIdentities_ && known) {
            item.earlierPath = known->path;
            item.isUnchanged = !exclusions_ || known->item.changed == inNanoseconds(item.status.st_ctim);
        } else if (!hasLastingIdentities_) {
            item.movedFrom = known && known->path != copyPath_ ? known->path : "";
            item.liveChange = changeAt(liveItems_, copyPath_);
            const std::int64_t changed = exclusions_ ? inNanoseconds(item.status.st_ctim) : item.liveChange;
            item.isUnchanged = changed != 0 && changed == changeAt(earlierItems_, copyPath_);
        }
    }
    // Marking a file changes its ctime. A link's attributes are kept elsewhere, and don't.
    const bool mayBeMarked = exclusions_ && (!item.isUnchanged || S_ISLNK(mode));
    if (mayBeMarked && Exclusions::isMarked(sourcePath_))
        return std::nullopt;
    return item;
}

SourceWalk::Match SourceWalk::findEarlier(int folder, const char* name, const Item& item, bool comparesContents)
{
    Match match;
    std::vector<ino_t> others; // versions of the item's size, date and mode that aren't known to have its contents
    nlink_t latestLinks = 0;
    const auto matches = [&](EarlierCopy& copy, std::string_view path, bool isProven) {
        const bool isLatest = &copy == &earlier_.front();
        std::optional<EarlierCopy::File> file = copy.find(path);
        // The links of an older version may lie in copies that are too old to hold the item.
        if (file && isLatest && path == item.earlierPath &&
            inNanoseconds(file->status.st_mtim) >= inNanoseconds(item.status.st_mtim))
            latestLinks = file->status.st_nlink;
        if (!file || !hasMetadataOf(file->status, item.status) || std::ranges::count(others, file->status.st_ino) > 0)
            return false;
        if (isProven || (comparesContents && hasKnownContentsOf(*file, folder, name, item.status))) {
            match.file = std::move(file);
            return true;
        }
        others.push_back(file->status.st_ino);
        match.isOpen = !comparesContents;
        match.hasOtherContents = match.hasOtherContents || isLatest;
        return false;
    };
    if (matches(earlier_.front(), item.earlierPath, item.isUnchanged) ||
        (!item.movedFrom.empty() && matches(earlier_.front(), item.movedFrom, false)))
        return match;
    const auto isDecided = [&] { return match.file || match.isOpen || others.size() >= mostComparedVersions; };
    // Where the latest copy's file has a link in each copy that could hold the item, there is no other version. This
    // spares a search for every file whose mode has changed.
    const auto couldHoldIt = [&](const EarlierCopy& copy) { return !copy.isOlderThan(item.status); };
    if (isDecided() ||
        latestLinks >= item.status.st_nlink * static_cast<nlink_t>(std::ranges::count_if(earlier_, couldHoldIt)))
        return match;
    for (const std::size_t further : furtherWithItem(folder)) {
        if (couldHoldIt(earlier_[further]) && matches(earlier_[further], copyPath_, false))
            match.further = &copy_.furtherEarlier[further - 1];
        if (isDecided())
            break;
    }
    return match;
}

/// The further copies in which to look for the current item, an entry of the open `folder`, by their places in
/// `earlier_`: at first all of them. After as many look-ups as listing the folder would have cost, each copy's folder
/// is listed once, and only the newest copy with each version of the item is left.
std::vector<std::size_t> SourceWalk::furtherWithItem(int folder)
{
    const std::size_t nameStart = copyPath_.rfind('/') + 1;
    if (const std::string path = copyPath_.substr(0, nameStart); further_.path != path)
        further_ = {.path = path, .lookUpsLeft = statusOf(folder).st_size / listedBytesPerLookUp};
    if (further_.lookUpsLeft > 0) {
        --further_.lookUpsLeft;
        std::vector<std::size_t> all(earlier_.size() - 1);
        std::iota(all.begin(), all.end(), 1);
        return all;
    }
    if (further_.versions.empty()) {
        // The copies may hold many times as many names that are long gone. They would fill the memory.
        for (const disks::FolderEntry& entry : disks::folderEntries(folder).value_or(std::vector<disks::FolderEntry>()))
            further_.versions.try_emplace(entry.name);
        for (std::size_t further = 1; further < earlier_.size(); ++further) {
            for (const disks::FolderEntry& entry : earlier_[further].list(further_.path)) {
                const auto found = further_.versions.find(entry.name);
                if (found != further_.versions.end() && std::exchange(found->second.last, entry.inode) != entry.inode)
                    found->second.copies.push_back(further);
            }
        }
    }
    return further_.versions[copyPath_.substr(nameStart)].copies;
}

/// What one walk has compared, the next one needn't read again.
bool SourceWalk::hasKnownContentsOf(
    const EarlierCopy::File& copy, int folder, const char* name, const struct stat& status)
{
    if (!S_ISREG(status.st_mode))
        return hasContentsOf(copy.folder, copy.name.c_str(), folder, name, status);
    const std::int64_t changed = trustedChangeTime(status); // asked before the contents are read
    Comparison& known = (*copy_.compared)[{copyPath_, copy.status.st_ino}];
    if (known.changed == 0 || known.changed != changed)
        known = {changed, hasContentsOf(copy.folder, copy.name.c_str(), folder, name, status)};
    return known.areEqual;
}

bool SourceWalk::hasContentsOf(
    int copyFolder, const char* copy, int folder, const char* name, const struct stat& status)
{
    try {
        if (S_ISLNK(status.st_mode))
            return readLink(folder, name) == readLink(copyFolder, copy);
        const Descriptor file = openFile(folder, name);
        const Descriptor other = openForReading(copyFolder, copy);
        return other && contents_.areEqual(file.get(), other.get(), whileComparing_) &&
               inNanoseconds(statusOf(file.get()).st_ctim) == inNanoseconds(status.st_ctim);
    } catch (const Unreadable&) {
        return false; // it may be the earlier copy that is damaged
    }
}

Descriptor SourceWalk::openFile(int folder, const char* name) const
{
    Descriptor file = openForReading(folder, name);
    if (!file)
        throw Unreadable{errno};
    if (!S_ISREG(statusOf(file.get()).st_mode))
        throw Unreadable{ENOENT};
    // A write through a memory mapping updates the file's times only if it dirties a clean page. Starting writeback
    // cleans the pages, so that any write that this copy misses is noticed by the next one.
    if (exclusions_)
        ::sync_file_range(file.get(), 0, 0, SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE);
    return file;
}

std::vector<disks::FolderEntry> SourceWalk::list(int folder)
{
    std::optional<std::vector<disks::FolderEntry>> entries = disks::folderEntries(folder);
    if (!entries)
        throw Unreadable{errno};
    return std::move(*entries);
}

} // namespace platform::timemachine
