/*
 * Makes, deletes and thins the snapshots of the data volume, one program at a time: each public
 * function holds the same machine lock throughout. A new snapshot is built under an unfinished
 * name beside the older ones, linked to the latest of them, and renamed when complete. A single
 * record file describes the snapshot made last and spares the next one from examining that tree,
 * but only while the names agree. Deletion for space follows one order everywhere, in which
 * snapshots that a backup refers to come last.
 */
#include "Platform/Machine/LocalSnapshots.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/NewestItem.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/MachineLock.h"
#include "Platform/Machine/NewTree.h"
#include "Platform/Machine/StateFolder.h"

#include <algorithm>
#include <cerrno>
#include <cmath>

namespace platform::timemachine {
namespace {

constexpr const char* snapshotsLock = "snapshots";
constexpr const char* unfinishedSnapshot = ".unfinished";

std::string localFolder() { return disks::snapshotFolder(machine::dataVolume); }
std::string snapshotRecordFile() { return stateFile("snapshot.files"); }

// Must run under the snapshots lock, since a tree that another program is still building bears the
// same ending.
void removeUnfinishedSnapshots()
{
    files::createFolders(localFolder(), 0700);
    disks::finishDeletions(localFolder());
    for (const std::string& name : files::contents(localFolder())) {
        if (name.ends_with(unfinishedSnapshot))
            disks::removeTree(paths::append(localFolder(), name));
    }
}

/// By its time, not its name: the name is in the time zone that the machine had then.
bool isSnapshotOf(const disks::Snapshot& snapshot, const std::optional<Time>& date)
{
    return date && snapshot.created.floorSeconds() == date->floorSeconds();
}

// A destination without a reference or previous snapshot matches nothing, as `isSnapshotOf` is
// false for an absent date.
bool servesBackup(const disks::Snapshot& snapshot, const BackupPreferences& preferences)
{
    return std::ranges::any_of(preferences.destinations, [&](const Destination& destination) {
        return isSnapshotOf(snapshot, destination.referenceSnapshot) ||
               isSnapshotOf(snapshot, destination.previousSnapshot);
    });
}

/// The order in which snapshots give up their space: oldest first, but those that serve a backup after all others.
std::vector<disks::Snapshot> inOrderOfDeletion(
    std::vector<disks::Snapshot> snapshots, const BackupPreferences& preferences)
{
    // The partition is stable, so the given order holds within both groups: of snapshots 1, 2, 3
    // and 4, where 2 serves a backup, the result is 1, 3, 4, 2.
    std::ranges::stable_partition(
        snapshots, [&](const disks::Snapshot& snapshot) { return !servesBackup(snapshot, preferences); });
    return snapshots;
}

} // namespace

LocalSnapshot makeLocalSnapshot(Time date, const SnapshotOptions& options)
{
    const MachineLock lock(snapshotsLock);
    removeUnfinishedSnapshots();

    // Names and lookups by date work in whole seconds, so the fraction has to go before the name
    // is built.
    date = {std::floor(date.seconds)};
    const auto tree = [&] { return paths::append(localFolder(), nameOfDate(date) + ".local"); };
    // `tree` reads `date` anew at each call. If 14:15:02 and 14:15:03 are taken, the snapshot gets
    // 14:15:04, in its name as well as its date.
    while (files::exists(tree()))
        date = date + 1;
    const LocalSnapshot snapshot{concat(disks::snapshotPrefix, paths::lastComponent(tree())), date, tree()};

    const std::vector<disks::Snapshot> earlier = disks::snapshots(machine::dataVolume);
    const disks::Snapshot* const latest = newestItem(earlier, date, &disks::Snapshot::created);
    const CopyRecord record = CopyRecord::read(snapshotRecordFile());
    const BackupPreferences preferences = BackupPreferences::read();
    const Exclusions exclusions(preferences);
    // The copy points to `record` and `exclusions`, which therefore have to live until it has run.
    // The record is used only if it names the very snapshot that is linked to; after that one was
    // deleted, it would describe other files.
    const TreeCopy copy{
        .source = machine::dataVolumeFolder(),
        .target = snapshot.tree + unfinishedSnapshot,
        .place = machine::dataVolumeFolder(),
        .earlier = latest ? latest->tree : "",
        .earlierItems = latest && record.copy() == latest->name ? &record : nullptr,
        .exclusions = &exclusions,
        .keepsFree = userReserve(localFolder()),
    };

    std::vector<std::string> dispensable;
    for (const disks::Snapshot& older : inOrderOfDeletion(earlier, preferences)) {
        // The snapshot that the new one links to must survive: without it, unchanged files would
        // need space of their own and the estimate would be too low.
        if (older.tree != copy.earlier)
            dispensable.push_back(older.tree);
    }
    // Room is made before the target exists, so a lack of space that can be foreseen leaves no
    // partial tree behind.
    const Space needed = copy.measure(copy.keepsFree, freeSpace(localFolder()), options.whileMeasuring).space;
    const auto deletions = deletionsFor(needed, localFolder(), dispensable);
    if (!deletions || !deleteFor(needed, localFolder(), *deletions))
        throw SystemError(ENOSPC, "cannot make a local snapshot");

    // If the copy or its publication throws, the destructor of `target` removes the unfinished
    // tree.
    NewTree target(copy.target);
    CopyRecord made = options.run(copy);
    target.publish(snapshot.tree, date, options.waitsForDisk);
    // The record is renamed and written only after the tree has its final name. If anything fails
    // before, the file still describes the earlier snapshot and stays usable.
    made.rename(snapshot.name);
    made.write(snapshotRecordFile());
    return snapshot;
}

bool deleteLocalSnapshot(Time date)
{
    const MachineLock lock(snapshotsLock);
    for (const disks::Snapshot& snapshot : disks::snapshots(machine::dataVolume)) {
        if (!isSnapshotOf(snapshot, date))
            continue;
        // False here means that the snapshot is in use, which the caller must be able to tell from
        // a date without a snapshot.
        if (!disks::deleteSnapshot(snapshot.tree))
            throw SystemError(EBUSY, concat("cannot delete ", snapshot.name));
        return true;
    }
    return false;
}

void deleteLocalSnapshotsBetween(Time after, Time until)
{
    const MachineLock lock(snapshotsLock);
    for (const disks::Snapshot& snapshot : disks::snapshots(machine::dataVolume)) {
        // The range excludes `after` and includes `until`, so adjoining ranges never share a
        // snapshot.
        if (snapshot.created > after && snapshot.created <= until)
            disks::deleteSnapshot(snapshot.tree);
    }
}

void thinLocalSnapshots(Time now)
{
    const MachineLock lock(snapshotsLock);
    const BackupPreferences preferences = BackupPreferences::read();
    // The space is measured again for each snapshot, so deletion for space stops as soon as the
    // reserve is free. One of 25 hours goes in any case, unless it serves a backup; then it goes
    // only if deleting all the others wasn't enough.
    for (const disks::Snapshot& snapshot : inOrderOfDeletion(disks::snapshots(machine::dataVolume), preferences)) {
        const bool hasExpired = now - snapshot.created > durations::day && !servesBackup(snapshot, preferences);
        if (hasExpired || !userReserve(localFolder()).fitsIn(freeSpace(localFolder())))
            disks::deleteSnapshot(snapshot.tree);
    }
}

} // namespace platform::timemachine
