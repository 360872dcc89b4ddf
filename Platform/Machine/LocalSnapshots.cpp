#include "Platform/Machine/LocalSnapshots.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/MachineLock.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

namespace platform::timemachine {
namespace {

using platform::durations::day;
constexpr const char* unfinishedSnapshot = ".unfinished";

std::string folder() { return disks::snapshotFolder(machine::dataVolume); }
std::string recordFile() { return stateFile("snapshot.files"); }

/// A tenth of the disk, but no more than 10 GB, belongs to the user alone.
std::uint64_t spaceToKeep(const std::string& path)
{
    struct statvfs disk;
    if (::statvfs(path.c_str(), &disk) != 0)
        return 0;
    return std::min<std::uint64_t>(disk.f_blocks * disk.f_frsize / 10, 10ull << 30);
}

void removeUnfinished()
{
    for (const std::string& name : files::contents(folder())) {
        if (name.ends_with(unfinishedSnapshot))
            removeTree(paths::append(folder(), name));
    }
}

} // namespace

LocalSnapshot makeLocalSnapshot(Time date, const std::function<void(const CopyProgress&)>& onProgress)
{
    const MachineLock lock("snapshots");
    files::createFolders(folder(), 0700);
    removeUnfinished();

    date = {std::floor(date.seconds)};
    const auto tree = [&] { return paths::append(folder(), nameOfDate(date) + ".local"); };
    while (files::exists(tree()))
        date = date + 1;
    NewTree target(tree() + unfinishedSnapshot);
    files::createFolders(target.path(), 0755);

    const std::vector<disks::Snapshot> earlier = disks::snapshots(machine::dataVolume);
    const CopyRecord record = CopyRecord::read(recordFile());
    const bool isDescribed = !earlier.empty() && record.copy() == earlier.back().name;
    const Exclusions exclusions(BackupPreferences::read());
    CopyRecord made(concat(disks::snapshotPrefix, paths::lastComponent(tree())));
    LocalSnapshot snapshot{made.copy(), date, tree(), {}};
    snapshot.progress =
        TreeCopy{
            .source = machine::dataVolumeFolder(),
            .target = target.path(),
            .place = machine::dataVolumeFolder(),
            .earlier = earlier.empty() ? "" : earlier.back().tree,
            .earlierItems = isDescribed ? &record : nullptr,
            .keepsFree = spaceToKeep(target.path()),
            .leavesOut = [&](const std::string& path) { return exclusions.leavesOut(path); },
            .onProgress = onProgress,
        }
            .run(made);
    const timespec time{static_cast<time_t>(date.seconds), 0};
    const timespec times[] = {time, time};
    if (::utimensat(AT_FDCWD, target.path().c_str(), times, 0) != 0)
        throw SystemError(errno, concat("cannot date ", target.path()));
    target.takePlace(snapshot.tree);
    made.write(recordFile());
    return snapshot;
}

bool deleteLocalSnapshot(Time date)
{
    const MachineLock lock("snapshots");
    const std::vector<disks::Snapshot> snapshots = disks::snapshots(machine::dataVolume);
    // By its time: the name is in the time zone that the machine had then.
    const auto found = std::find_if(snapshots.begin(), snapshots.end(),
        [&](const disks::Snapshot& snapshot) { return snapshot.created.floorSeconds() == date.floorSeconds(); });
    if (found == snapshots.end())
        return false;
    files::move(found->tree, found->tree + unfinishedSnapshot);
    removeTree(found->tree + unfinishedSnapshot);
    return true;
}

void thinLocalSnapshots(Time now)
{
    const BackupPreferences preferences = BackupPreferences::read();
    const auto isReference = [&](Time date) {
        return std::any_of(
            preferences.destinations.begin(), preferences.destinations.end(), [&](const Destination& destination) {
                return destination.referenceSnapshot &&
                       destination.referenceSnapshot->floorSeconds() == date.floorSeconds();
            });
    };
    for (const disks::Snapshot& snapshot : disks::snapshots(machine::dataVolume)) {
        if (now - snapshot.created > day && !isReference(snapshot.created))
            deleteLocalSnapshot(snapshot.created);
    }
}

} // namespace platform::timemachine
