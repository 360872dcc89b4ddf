#include "Platform/Machine/SourceWalk.h"

#include "Platform/Foundation/DeepPath.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/ItemCopying.h"

#include <cerrno>
#include <fcntl.h>

namespace platform::timemachine {

SourceWalk::SourceWalk(const TreeCopy& copy)
    : exclusions_(copy.exclusions),
      root_(disks::openSubfolder(AT_FDCWD, copy.source.c_str())),
      earlier_(copy.earlier, copy.earlierItems),
      sourcePath_(copy.source == "/" ? "" : copy.source),
      copyPath_(copy.place.empty() ? "" : copy.place.substr(1))
{
    int error = 0;
    const std::optional<FileInfo> info = files::info(copy.source + "/.", &error);
    if (!root_ || !info)
        throw SystemError(info ? EACCES : error, concat("cannot open ", copy.source));
    device_ = info->device;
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

std::optional<SourceWalk::Item> SourceWalk::examine(int folder, const disks::FolderEntry& entry) const
{
    const char* const name = entry.name.c_str();
    if (exclusions_ && exclusions_->hasPlace(sourcePath_))
        return std::nullopt;
    if (exclusions_ && entry.mayBeFolder && files::isOnOtherDevice(folder, name, device_))
        throw Unreadable{EXDEV};
    Item item{.earlierPath = copyPath_};
    if (::fstatat(folder, name, &item.status, AT_SYMLINK_NOFOLLOW) != 0)
        throw Unreadable{errno};
    const mode_t mode = item.status.st_mode;
    if (!S_ISDIR(mode) && !S_ISREG(mode) && !S_ISLNK(mode))
        return std::nullopt;

    if (!S_ISDIR(mode)) {
        item.identity = files::identity(folder, name).value_or(item.status.st_ino);
        if (const std::optional<CopyRecord::Found> known = earlier_.recorded(item.identity)) {
            item.earlierPath = known->path;
            item.isUnchanged = !exclusions_ || known->item.changed == inNanoseconds(item.status.st_ctim);
        }
    }
    // Marking a file changes its ctime. A link's attributes are kept elsewhere, and don't.
    const bool mayBeMarked = exclusions_ && (!item.isUnchanged || S_ISLNK(mode));
    if (mayBeMarked && Exclusions::isMarked(sourcePath_))
        return std::nullopt;
    return item;
}

std::vector<disks::FolderEntry> SourceWalk::list(int folder)
{
    std::optional<std::vector<disks::FolderEntry>> entries = disks::folderEntries(folder);
    if (!entries)
        throw Unreadable{errno};
    return std::move(*entries);
}

} // namespace platform::timemachine
