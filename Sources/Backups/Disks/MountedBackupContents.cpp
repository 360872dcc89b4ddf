#include "Sources/Backups/Disks/MountedBackupContents.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Sources/Backups/Disks/MountedBackups.h"

#include <cerrno>

namespace corvane {

std::optional<ItemState> MountedBackupContents::state(const std::string& path, const BackupPoint& backup)
{
    const std::optional<std::string> copy = backup.pathInBackup(path);
    if (!copy || !MountedBackups::isMounted(backup))
        return std::nullopt;
    int error = 0;
    const std::optional<platform::FileInfo> info = platform::files::info(*copy, &error);
    if (!info)
        return error == ENOENT || error == ENOTDIR ? std::optional(ItemState::absent) : std::nullopt;
    // A backup holds a link, not what it leads to. The way to the backup itself may have links.
    const std::string root = platform::paths::real(backup.root).value_or(backup.root);
    if (platform::files::leadsThroughLink(platform::paths::parent(root + copy->substr(backup.root.size()))))
        return ItemState::absent;
    return info->kind == platform::FileInfo::Kind::folder ? ItemState::directory : ItemState::file;
}

} // namespace corvane
