/*
 * Looks up items of a new copy in an earlier one, by their relative paths in the new copy. The
 * constructor settles once where the home folder lies in the earlier copy. After that, `find` and
 * `list` both go through `enter`, which puts in that place and keeps the folder open, so a run of
 * lookups in one folder opens it once.
 */
#include "Platform/Machine/EarlierCopy.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/ItemCopying.h"

#include <fcntl.h>

namespace platform::timemachine {
namespace {

/// Where a copy has the home folder: at the path that a backup notes. Without that note, the only entry of a folder
/// counts in place of a missing one: the home folder of the same person's earlier user name.
std::string homeIn(const std::string& copy, int root, const std::string& home)
{
    if (const auto noted = files::attribute(copy, attribute::homeFolder); noted && disks::openFolderBelow(root, *noted))
        return *noted;
    std::string found;
    Descriptor folder = disks::openSubfolder(root, ".");
    for (std::string name : split(home, '/')) {
        Descriptor next = disks::openSubfolder(folder.get(), name.c_str());
        // With `home/new` asked for and `home` holding just `old`, the result is `home/old`. With
        // two entries there, the choice would be a guess, and the path comes back unchanged.
        if (const auto entries = next ? std::nullopt : disks::folderEntries(folder.get());
            entries && entries->size() == 1) {
            name = entries->front().name;
            next = disks::openSubfolder(folder.get(), name.c_str());
        }
        if (!next)
            return home;
        folder = std::move(next);
        found.append(found.empty() ? "" : "/").append(name);
    }
    return found;
}

} // namespace

// `homeHere_` is worked out from `root_` and `home_`, so the class has to declare it after both.
EarlierCopy::EarlierCopy(const std::string& root, std::string home)
    : root_(disks::openSubfolder(AT_FDCWD, root.c_str())),
      home_(std::move(home)),
      homeHere_(root_ && !home_.empty() ? homeIn(root, root_.get(), home_) : home_)
{
    // The kernel sets the change time itself, whereas a modification time can be set to a chosen
    // date.
    if (root_)
        made_ = statusOf(root_.get()).st_ctim.tv_sec;
}

std::optional<EarlierCopy::File> EarlierCopy::find(std::string_view path)
{
    const std::size_t nameStart = path.rfind('/') + 1; // 0 without a slash
    enter(path.substr(0, nameStart));
    File file{folder_.get(), std::string(path.substr(nameStart)), {}};
    if (!folder_ || ::fstatat(file.folder, file.name.c_str(), &file.status, AT_SYMLINK_NOFOLLOW) != 0)
        return std::nullopt;
    return file;
}

std::vector<disks::FolderEntry> EarlierCopy::list(std::string_view folder)
{
    enter(folder);
    return folder_ ? disks::folderEntries(folder_.get()).value_or(std::vector<disks::FolderEntry>())
                   : std::vector<disks::FolderEntry>();
}

void EarlierCopy::enter(std::string_view folder)
{
    if (!root_ || folderPath_ == folder)
        return;
    folderPath_ = folder;
    const bool isElsewhere = home_ != homeHere_ && folderPath_->starts_with(home_ + "/");
    // Both paths end with a slash, so a missing `a/b/` rules out `a/b/c/` but not `a/bc/`.
    const bool isMissing = !missingFolder_.empty() && folderPath_->starts_with(missingFolder_);
    folder_ = isMissing ? Descriptor()
                        : disks::openFolderBelow(
                              root_.get(), isElsewhere ? homeHere_ + folderPath_->substr(home_.size()) : *folderPath_);
    if (!folder_ && !isMissing)
        missingFolder_ = *folderPath_;
}

} // namespace platform::timemachine
