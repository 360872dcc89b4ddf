#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Machine/TreeCopy.h"

#include <functional>
#include <string>

/// Local snapshots are copies of the data volume on the machine's own disk, with unchanged files hard-linked from one
/// to the next. They never take the user's reserve of that disk (`userReserve`).
namespace platform::timemachine {

struct LocalSnapshot {
    std::string name; // "com.apple.TimeMachine.2024-03-05-141502.local"
    Time date;
    std::string tree;
};

struct SnapshotOptions {
    /// Runs the prepared copy, in place of `TreeCopy::run`.
    std::function<CopyRecord(const TreeCopy&)> run = [](const TreeCopy& copy) { return copy.run().record; };
    /// Called for each item while the size is estimated; an exception ends the snapshot.
    std::function<void()> whileMeasuring = [] {};
    bool waitsForDisk = true; // false only in tests: a power loss could then damage the snapshot
};

/// Makes a snapshot dated `date`, or the next second that has none. Older snapshots are deleted if that makes room for
/// it. Throws `SystemError`; ENOSPC if there is no room, normally before anything is written.
LocalSnapshot makeLocalSnapshot(Time date, const SnapshotOptions& options = {});

/// Deletes the snapshot of that date; false if there is none. Throws `SystemError`, EBUSY if it is in use.
bool deleteLocalSnapshot(Time date);

/// Deletes the snapshots made later than `after`, up to `until`. Those in use are passed over.
void deleteLocalSnapshotsBetween(Time after, Time until);

/// Deletes the snapshots that are older than a day at `now`, except those of each destination's two newest backups,
/// which the engine compares. While the user's reserve isn't free, the others go too. Snapshots in use are passed over.
void thinLocalSnapshots(Time now);

} // namespace platform::timemachine
