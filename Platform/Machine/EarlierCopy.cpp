#include "Platform/Machine/EarlierCopy.h"

#include "Platform/Disks/FolderEntries.h"
#include "Platform/Machine/ItemCopying.h"

#include <fcntl.h>

namespace platform::timemachine {

EarlierCopy::EarlierCopy(const std::string& root, const CopyRecord* record)
    : root_(disks::openSubfolder(AT_FDCWD, root.c_str())), record_(record)
{}

std::optional<CopyRecord::Found> EarlierCopy::recorded(std::uint64_t identity) const
{
    return record_ ? record_->find(identity) : std::nullopt;
}

std::optional<EarlierCopy::File> EarlierCopy::find(std::string_view path, const struct stat& source)
{
    const std::size_t nameStart = path.rfind('/') + 1; // 0 without a slash
    if (root_ && folderPath_ != path.substr(0, nameStart)) {
        folderPath_ = path.substr(0, nameStart);
        folder_ = disks::openFolderBelow(root_.get(), *folderPath_);
    }
    File file{folder_.get(), std::string(path.substr(nameStart))};
    struct stat copy;
    if (!folder_ || ::fstatat(file.folder, file.name.c_str(), &copy, AT_SYMLINK_NOFOLLOW) != 0 ||
        !hasMetadataOf(copy, source))
        return std::nullopt;
    return file;
}

} // namespace platform::timemachine
