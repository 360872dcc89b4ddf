#include "Platform/Machine/BackupRoom.h"

#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupError.h"
#include "Platform/Machine/SparedBackups.h"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <optional>
#include <ranges>
#include <utility>

namespace platform::timemachine {
namespace {

/// For the backup's own folders and attributes, beyond the estimate for the data.
constexpr Space spareSpace{256 << 10, 64};

std::string dataOf(const StoredBackup& backup) { return paths::append(backup.folder, dataFolder); }

} // namespace

BackupRoom::BackupRoom(const disks::Disk& disk, Time now, TreeCopy& copy, Steps steps)
    : disk_(disk), now_(now), copy_(copy), steps_(std::move(steps))
{}

void BackupRoom::make()
{
    const std::vector<StoredBackup> backups = backupsOn(disk_.point);
    const std::vector<StoredBackup> spared = sparedBackups(disk_.point, now_);
    const std::vector<std::string> candidates = dispensable(backups, spared);
    std::vector<std::string> going;
    Space needed;
    for (bool isFinal = false; !isFinal;) {
        copy_.furtherEarlier.clear();
        for (const StoredBackup& backup : backups | std::views::reverse) {
            if (dataOf(backup) != copy_.earlier && std::ranges::find(going, backup.snapshot) == going.end())
                copy_.furtherEarlier.push_back(dataOf(backup));
        }
        const CopyNeeds needs = measure(copy_);
        measured_ = needs.space;
        needed = {std::max(measured_.bytes, least_.bytes), std::max(measured_.inodes, least_.inodes)};
        std::optional<std::vector<std::string>> deletions = deletionsFor(needed, disk_.point, candidates);
        if (!deletions)
            fail(backups, spared);
        going = std::move(*deletions);
        // What the copy would link to one of these has to fit too.
        isFinal = std::ranges::none_of(needs.linked, [&](const std::string& data) {
            return std::ranges::any_of(
                going, [&](const std::string& snapshot) { return paths::isInside(data, snapshot); });
        });
    }
    if (!going.empty()) {
        steps_.willDelete();
        const bool hasRoom = deleteFor(needed, disk_.point, going, [&] { disks::requireInPlace(disk_); });
        steps_.hasDeleted();
        if (!hasRoom)
            fail(backups, spared);
    }
    available_ = freeSpace(disk_.point);
}

bool BackupRoom::askForMore()
{
    // The file system may need a little more than was measured, and would at every later backup: ask for more of what
    // has run out. But where twice the measure was free, something else fills the disk, and old backups would be
    // deleted in vain, again at each retry.
    const auto more = [](std::int64_t had, std::int64_t wanted) {
        return std::clamp(had + wanted / 2, wanted, 2 * wanted);
    };
    least_ = measured_;
    if (freeSpace(disk_.point).inodes == 0)
        least_.inodes = more(available_.inodes, measured_.inodes);
    else
        least_.bytes = more(available_.bytes, measured_.bytes);
    return !least_.fitsIn(available_);
}

std::vector<std::string> BackupRoom::dispensable(
    const std::vector<StoredBackup>& backups, const std::vector<StoredBackup>& spared) const
{
    const StoredBackup* const newest = newestBackup(backups, now_);
    std::vector<std::string> older;
    for (const StoredBackup& backup : backups) {
        if (&backup != newest && !holds(spared, backup))
            older.push_back(backup.snapshot);
    }
    return older;
}

CopyNeeds BackupRoom::measure(const TreeCopy& copy) const
{
    return copy.measure(spareSpace, freeSpace(disk_.point), steps_.whileMeasuring);
}

/// Names the spared backups that would have to go, if that would help.
void BackupRoom::fail(const std::vector<StoredBackup>& backups, const std::vector<StoredBackup>& spared) const
{
    const SystemError noRoom(ENOSPC, concat("cannot back up the changes to ", disk_.point));
    // What somebody reads now may make room later.
    if (spared.empty() || std::ranges::any_of(dispensable(backups, spared), disks::isSnapshotInUse))
        throw noRoom;
    const auto without = [&](const std::vector<StoredBackup>& deleted) {
        std::vector<StoredBackup> left = backups;
        std::erase_if(left, [&](const StoredBackup& backup) { return holds(deleted, backup); });
        return left;
    };
    // Without them, the files that are now linked to them have to be copied, and another backup may be the newest.
    TreeCopy copy = copy_;
    copy.furtherEarlier.clear();
    const std::vector<StoredBackup> others = without(spared);
    const StoredBackup* const newest = newestBackup(others, now_);
    const std::string earlier = newest ? dataOf(*newest) : "";
    if (std::exchange(copy.earlier, earlier) != earlier)
        copy.earlierItems = nullptr;
    const Space needed = measure(copy).space;
    const auto canFitWithout = [&](const std::vector<StoredBackup>& deleted) {
        std::vector<std::string> all = dispensable(without(deleted), spared);
        for (const StoredBackup& backup : deleted)
            all.push_back(backup.snapshot);
        return deletionsFor(needed, disk_.point, all).has_value();
    };
    std::vector<StoredBackup> obstacles = spared;
    if (!canFitWithout(obstacles))
        throw noRoom;
    for (std::size_t index = obstacles.size(); index-- > 0 && obstacles.size() > 1;) {
        std::vector<StoredBackup> fewer = obstacles;
        fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(index));
        if (canFitWithout(fewer))
            obstacles = std::move(fewer);
    }
    std::string command = "tmutil delete";
    for (const StoredBackup& backup : obstacles)
        command += concat(" '", join(split(backup.snapshot, '\''), "'\\''"), "'");
    throw BackupError(concat("There is no room for the changes on ", disk_.point,
        ", unless a backup goes that is kept for 30 days because it may hold the only copy of lost files. If you "
        "don't need them, delete it with \"",
        command, "\"."));
}

} // namespace platform::timemachine
