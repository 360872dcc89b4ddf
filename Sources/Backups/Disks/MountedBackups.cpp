/*
 * Finds the backups that are mounted now and matches them with a list of known ones. A backup's
 * root is ROOT/VOLUME/NAME.backup/NAME.backup, where the first NAME.backup is the mount point and
 * the second a folder in it; `scan`, `find`, `isMounted` and `unreachable` all build on that. What
 * is mounted is decided by the mount table, not by whether a folder exists.
 */
#include "Sources/Backups/Disks/MountedBackups.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Dates.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace corvane {

namespace paths = platform::paths;

namespace {

constexpr const char* ending = ".backup";

// Sorted, as the folder's own order isn't reliable. A folder that can't be read counts as empty,
// so one such volume doesn't end a scan.
std::vector<std::string> sortedContents(const std::string& folder)
{
    try {
        std::vector<std::string> names = platform::files::contents(folder);
        std::ranges::sort(names);
        return names;
    } catch (const platform::SystemError&) {
        return {};
    }
}

// Stands in for a listed backup that isn't mounted. Its root has the usual shape, with "unknown"
// for the volume, so that code that takes the parent of a root still works.
BackupPoint unreachable(const MergedBackupList::Point& listed, const platform::Calendar& calendar)
{
    BackupPoint point;
    point.name = MountedBackups::folderName(listed.date, calendar);
    point.root = paths::append(MountedBackups::root(), "unknown");
    // Appends the name twice: once for the mount point and once for the folder in it.
    for (int level = 0; level < 2; ++level)
        point.root = paths::append(point.root, point.name + ending);
    point.date = listed.date;
    point.destinationID = listed.destinationID;
    return point;
}

} // namespace

std::string MountedBackups::root() { return platform::machine::path(platform::machine::mountedBackups); }

/// Only the mount table is asked, not the path, which may lie on a share that no longer answers.
bool MountedBackups::isMountPoint(const std::string& path)
{
    const std::vector<platform::disks::MountEntry> mounts = platform::disks::mounts();
    return std::ranges::find(mounts, path, &platform::disks::MountEntry::point) != mounts.end();
}

bool MountedBackups::isMounted(const BackupPoint& backup) { return isMountPoint(paths::parent(backup.root)); }

// The text is the wall-clock time in the calendar, such as "2024-03-05-141502", so one date has
// different names in different time zones.
std::string MountedBackups::folderName(platform::Time date, const platform::Calendar& calendar)
{
    return platform::FixedDateFormat("yyyy-MM-dd-HHmmss", calendar).text(date);
}

std::vector<BackupPoint> MountedBackups::scan(
    const std::string& root, const std::optional<std::string>& preferredStoreUUID)
{
    // The table is read once for the whole scan. Its points are compared as text, so `root` must
    // be spelled the way the table spells it.
    std::set<std::string> mountPoints;
    for (platform::disks::MountEntry& entry : platform::disks::mounts())
        mountPoints.insert(std::move(entry.point));

    std::vector<BackupPoint> backups;
    for (const std::string& volume : sortedContents(root)) {
        if (volume.starts_with('.'))
            continue;
        const std::string folder = paths::append(root, volume);
        for (const std::string& name : sortedContents(folder)) {
            const std::string point = paths::append(folder, name);
            // An empty folder left where a backup was mounted has the right name but isn't in the
            // table, and is passed over.
            if (name.ends_with(ending) && mountPoints.contains(point))
                backups.push_back(BackupPoint::read(paths::append(point, name), preferredStoreUUID));
        }
    }
    return backups;
}

// Goes through the mount table alone and lists no folder. The name holds whole seconds only, so
// the point gets the exact `date` that was asked for.
std::optional<BackupPoint> MountedBackups::find(
    platform::Time date, const std::optional<std::string>& preferredStoreUUID)
{
    const std::string name = folderName(date) + ending;
    for (const platform::disks::MountEntry& entry : platform::disks::mounts()) {
        if (paths::isInside(entry.point, root()) && paths::lastComponent(entry.point) == name) {
            BackupPoint point = BackupPoint::read(paths::append(entry.point, name), preferredStoreUUID);
            point.date = date;
            return point;
        }
    }
    return std::nullopt;
}

// Gives one point for each listed backup, in the order of the list; mounted backups that aren't
// listed are dropped.
std::vector<BackupPoint> MountedBackups::points(const std::vector<MergedBackupList::Point>& listed,
    const std::vector<BackupPoint>& mounted, const platform::Calendar& calendar)
{
    constexpr double tolerance = 2;
    std::vector<BackupPoint> points;
    for (const MergedBackupList::Point& one : listed) {
        // Dates less than 2 seconds apart mean the same backup: 14:15:02.0 and 14:15:03.4 match.
        // The first match is taken, and a mounted backup without a date matches nothing.
        const auto found = std::ranges::find_if(mounted,
            [&](const BackupPoint& backup) { return backup.date && std::fabs(*backup.date - one.date) < tolerance; });
        if (found == mounted.end()) {
            points.push_back(unreachable(one, calendar));
            continue;
        }
        // Changes a copy; `mounted` stays as it is. The list's date and destination replace those
        // read from the mounted backup.
        BackupPoint& point = points.emplace_back(*found);
        point.date = one.date;
        point.destinationID = one.destinationID;
    }
    return points;
}

} // namespace corvane
