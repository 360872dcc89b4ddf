/*
 * Decides where a backup's version of an item can be read, trying a local snapshot first, then the
 * backup itself, and otherwise giving a reason why neither will do. The snapshot is matched by its
 * exact date if that is known, else estimated from the dates of the neighbouring backups. The
 * overload that takes dates builds snapshots from them and hands over to the other, so both follow
 * the same rules.
 */
#include "Sources/Versions/VersionSourcing.h"

#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Base/EpochKey.h"

#include <algorithm>
#include <cmath>

namespace corvane {

using platform::Time;

namespace {

constexpr double sameSnapshot = 1.5;      // seconds between two dates of one snapshot
constexpr double oldestSnapshot = 43'200; // seconds from a snapshot to the backup that was made from it

bool isNear(Time a, Time b, double seconds) { return std::abs(a - b) < seconds; }

const LocalSnapshot* snapshotOf(
    Time backup, const VersionSourcing::Times& known, const std::vector<LocalSnapshot>& snapshots)
{
    // The tolerance keeps this backup's own entry in `known`, whose date may differ slightly, from
    // passing for the previous backup.
    std::optional<Time> previous;
    for (const Time date : known) {
        if (date < backup - sameBackupTolerance && (!previous || date > *previous))
            previous = date;
    }
    const Time lower = previous.value_or(backup - oldestSnapshot);
    const LocalSnapshot* newest = nullptr;
    for (const LocalSnapshot& snapshot : snapshots) {
        // With a backup at 100,000 and the previous one at 40,000, the age limit still rules out
        // snapshots before 56,800.
        const bool isCandidate =
            snapshot.date <= backup && snapshot.date > lower && backup - snapshot.date <= oldestSnapshot;
        if (isCandidate && (!newest || snapshot.date > newest->date))
            newest = &snapshot;
    }
    return newest;
}

const LocalSnapshot* snapshotAt(Time date, const std::vector<LocalSnapshot>& snapshots)
{
    // The pointer returned leads into the caller's vector, so it holds only while that vector is
    // unchanged.
    const auto found = std::find_if(snapshots.begin(), snapshots.end(),
        [&](const LocalSnapshot& snapshot) { return isNear(snapshot.date, date, sameSnapshot); });
    return found == snapshots.end() ? nullptr : &*found;
}

} // namespace

VersionSource VersionSourcing::source(const BrowseBackup& backup, bool isFolder, const std::optional<Times>& listed,
    const Times& known, const std::vector<LocalSnapshot>& snapshots, std::optional<Time> exactSnapshotDate,
    const platform::Calendar& calendar)
{
    if (isFolder)
        return VersionSource::unavailable(VersionSource::Unavailable::folder);
    // An exact date that matches no snapshot doesn't fall back to the estimate, which could pick
    // another backup's snapshot.
    const LocalSnapshot* const snapshot =
        exactSnapshotDate ? snapshotAt(*exactSnapshotDate, snapshots) : snapshotOf(backup.date, known, snapshots);
    // Comes before the thinning checks: a snapshot can serve even when the backup is gone from the
    // disk.
    if (snapshot)
        return VersionSource::localSnapshot(snapshot->name);
    // An unknown list rules nothing out, but a known empty one means thinned.
    const bool isListed = !listed || std::any_of(listed->begin(), listed->end(),
                                         [&](Time date) { return isNear(date, backup.date, sameBackupTolerance); });
    if (!isListed || backup.isThinned)
        return VersionSource::unavailable(VersionSource::Unavailable::thinned);
    return VersionSource::backup(MountedBackups::folderName(backup.date, calendar));
}

VersionSource VersionSourcing::source(const BrowseBackup& backup, bool isFolder, const std::optional<Times>& listed,
    const Times& known, const Times& snapshotDates, std::optional<Time> exactSnapshotDate,
    const platform::Calendar& calendar)
{
    std::vector<LocalSnapshot> snapshots;
    for (const Time date : snapshotDates)
        snapshots.push_back(LocalSnapshot::forDate(date, calendar));
    return source(backup, isFolder, listed, known, snapshots, exactSnapshotDate, calendar);
}

} // namespace corvane
