#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/MergedBackupList.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Where Time Machine mounts backups: "/Volumes/.timemachine/VOLUME/DATE.backup" is a mount point, and the folder of
/// the same name in it holds the backup. An unreadable backup counts as not mounted.
struct MountedBackups {
    /// The real location of "/Volumes/.timemachine".
    static std::string root();

    static bool isMountPoint(const std::string& path);
    static bool isMounted(const BackupPoint& backup);

    /// "2024-03-05-141502", as backups are named after the date.
    static std::string folderName(
        platform::Time date, const platform::Calendar& calendar = platform::Calendar::current());

    /// All backups mounted below `root`. For `preferredStoreUUID` see `BackupPoint::read`.
    static std::vector<BackupPoint> scan(const std::string& root, const std::optional<std::string>& preferredStoreUUID);

    /// The backup of that date, as far as it is mounted. Reads no other.
    static std::optional<BackupPoint> find(platform::Time date, const std::optional<std::string>& preferredStoreUUID);

    /// Each of the listed backups as a point: the mounted backup of that date where there is one, else a point that has
    /// only a name, a date, a destination, and a root at which nothing is ever mounted.
    static std::vector<BackupPoint> points(const std::vector<MergedBackupList::Point>& listed,
        const std::vector<BackupPoint>& mounted, const platform::Calendar& calendar);
};

} // namespace corvane
