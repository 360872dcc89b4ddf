/*
 * Lists a volume's local snapshots, builds the one that belongs to a date, and works out the date
 * from a name when the time zone of its creation isn't known. `forDate` and `utcNameDate` go
 * opposite ways between date and name.
 */
#include "Sources/Backups/Disks/LocalSnapshot.h"

#include "Sources/Backups/BackupDate.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Backups/Disks/SnapshotListing.h"
#include "Sources/Base/Hashing.h"

#include <cmath>

namespace corvane {

using platform::Calendar;
using platform::Time;

std::vector<LocalSnapshot> LocalSnapshot::list(const std::string& volume)
{
    return SnapshotListing::timeMachineSnapshots(SnapshotListing::list(volume));
}

LocalSnapshot LocalSnapshot::forDate(Time date, const Calendar& calendar)
{
    return {SnapshotListing::prefix + MountedBackups::folderName(date, calendar) + SnapshotListing::localEnding, date};
}

std::optional<Time> LocalSnapshot::utcNameDate(std::string_view name, Time reference)
{
    constexpr double quarter = 900;
    constexpr double largestOffset = 14 * 3600;
    constexpr double tolerance = 120; // between the time in the name and the snapshot's own

    const std::optional<Time> asUTC = TMUtil::backupDate(name, Calendar("UTC"));
    if (!asUTC)
        return std::nullopt;
    // Example: the name says 14:15:02 and `reference` is 13:15:03 UTC. The distance is 3599
    // seconds, which rounds to 4 quarters, or 3600. The remaining second is within the tolerance,
    // so the result is 13:15:02 UTC.
    const double distance = *asUTC - reference;
    const double offset = std::round(distance / quarter) * quarter;
    // Written as a negation so that a distance that isn't a number is turned down too.
    if (!(std::fabs(offset) <= largestOffset && std::fabs(distance - offset) <= tolerance))
        return std::nullopt;
    return *asUTC - offset;
}

} // namespace corvane

// Covers the same two fields as `operator==`, so equal snapshots have equal hashes.
std::size_t std::hash<corvane::LocalSnapshot>::operator()(const corvane::LocalSnapshot& snapshot) const noexcept
{
    return corvane::hashOf(snapshot.name, snapshot.date.seconds);
}
