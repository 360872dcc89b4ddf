/*
 * Lists the backups of one volume, clears away unfinished ones and tells which computer may add to
 * the volume. A backup counts only if it is a snapshot whose folder name holds a date and ends in
 * the finished ending; running backups gather files directly below the mount point under another
 * ending, so the two can't be mixed up. Ownership is a mark on the volume that is compared with a
 * UUID from this machine's state folder.
 */
#include "Platform/Machine/BackupVolume.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/StateFile.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/NewestItem.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/MachineLock.h"
#include "Platform/Machine/SparedBackups.h"
#include "Platform/Machine/StateFolder.h"

#include <algorithm>
#include <cmath>

namespace platform::timemachine {
namespace {

constexpr const char* ending = ".backup";
constexpr const char* unfinished = ".inProgress";
constexpr const char* computerMark = "computer-uuid";

// Nothing if the attribute is missing or unusable; `backupsOn` then takes the date in the folder's
// name. The text "1709648102000000" gives 1709648102 seconds.
std::optional<Time> completionDate(const std::string& backup)
{
    double microseconds = 0;
    const std::optional<std::string> text = files::attribute(backup, attribute::completionDate);
    // A NaN must not get through: it compares false with everything, and the sort in `backupsOn`
    // needs a consistent order.
    if (!text || !parseNumber(*text, microseconds) || !std::isfinite(microseconds))
        return std::nullopt;
    return Time{microseconds / 1e6};
}

/// The computer whose backups the volume takes; "" if none has claimed it yet. A damaged mark is an unknown computer's.
std::string ownerOf(const std::string& point)
{
    try {
        return disks::readMark(point, computerMark);
    } catch (const disks::DamagedMark&) {
        // Neither empty nor a UUID, so the volume counts as foreign until `claimVolume` writes a
        // new mark.
        return "unknown";
    }
}

} // namespace

std::vector<StoredBackup> backupsOn(const std::string& point)
{
    std::vector<StoredBackup> backups;
    for (const disks::Snapshot& snapshot : disks::snapshots(point)) {
        const std::string folderName = paths::lastComponent(snapshot.tree);
        const std::optional<Time> named = dateOfName(folderName);
        if (!named || !folderName.ends_with(ending))
            continue;
        // The snapshot's folder holds a folder of its own name, as in
        // "2024-03-05-141502.backup/2024-03-05-141502.backup".
        const std::string folder = paths::append(snapshot.tree, folderName);
        if (files::info(folder).value_or(FileInfo()).kind == FileInfo::Kind::link)
            continue; // it could lead anywhere
        backups.push_back({.name = paths::withoutExtension(folderName),
            .date = completionDate(folder).value_or(*named),
            .snapshot = snapshot.tree,
            .folder = folder});
    }
    // By completion, which needn't be the order of the names.
    std::sort(
        backups.begin(), backups.end(), [](const StoredBackup& a, const StoredBackup& b) { return a.date < b.date; });
    return backups;
}

bool holds(const std::vector<StoredBackup>& backups, const StoredBackup& backup)
{
    return std::ranges::find(backups, backup.name, &StoredBackup::name) != backups.end();
}

const StoredBackup* newestBackup(const std::vector<StoredBackup>& backups, Time now)
{
    return newestItem(backups, now, &StoredBackup::date);
}

void removeUnfinishedBackups(const std::string& point)
{
    // Both the ending and the date have to fit, so other files that lie on the volume stay.
    for (const std::string& name : files::contents(point)) {
        if (name.ends_with(unfinished) && dateOfName(name))
            disks::removeTree(paths::append(point, name));
    }
    disks::finishDeletions(disks::snapshotFolder(point));
}

std::string unfinishedBackupFolder(const std::string& point, Time begun)
{
    return paths::append(point, concat(nameOfDate(begun), unfinished));
}

bool belongsToOtherComputer(const std::string& point)
{
    const std::string owner = ownerOf(point);
    return !owner.empty() && owner != computerUUID();
}

void claimVolume(const std::string& point)
{
    if (ownerOf(point) == computerUUID())
        return;
    // Spared before the mark is written: if this is interrupted in between, the next call does
    // both again. The other way round it would return early above, and the last backup would stay
    // unspared.
    spareLastBackup(point, Time::now());
    disks::writeMark(point, computerMark, computerUUID());
}

std::string computerUUID()
{
    // Held until the return, so that two programs on first use can't each make a UUID and return
    // different ones.
    const MachineLock lock(computerMark);
    const std::string file = stateFile(computerMark);
    std::string uuid = disks::readStateFile(file).value_or("");
    // With a new UUID, volumes that were claimed under the old one count as another computer's.
    if (!disks::isUUID(uuid)) {
        uuid = newUUID();
        disks::writeStateFile(file, uuid, true);
    }
    return uuid;
}

} // namespace platform::timemachine
