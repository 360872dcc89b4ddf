/*
 * Lists a volume's snapshots and picks out Time Machine's local ones, each with a date. `list`
 * takes over the name and creation time of every snapshot; `timeMachineSnapshots` filters such
 * entries by prefix and ending and asks `Entry::date` for the date in each name. An entry without
 * one is left out.
 */
#include "Sources/Backups/Disks/SnapshotListing.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/SystemError.h"
#include "Sources/Backups/BackupDate.h"

#include <algorithm>
#include <cmath>

namespace corvane {

using platform::Time;

std::optional<Time> SnapshotListing::Entry::date(const platform::Calendar& calendar) const
{
    // How far, either way, a date read with the calendar may lie from `created`; exactly 900 still
    // passes.
    constexpr double tolerance = 900;
    if (const std::optional<Time> date = LocalSnapshot::utcNameDate(name, created))
        return date;
    const std::optional<Time> local = TMUtil::backupDate(name, calendar);
    return local && std::fabs(*local - created) <= tolerance ? local : std::nullopt;
}

SnapshotListing::Failed::Failed(int errorNumber)
    : std::runtime_error("listing snapshots failed: " + platform::errorText(errorNumber)), number(errorNumber)
{}

std::vector<SnapshotListing::Entry> SnapshotListing::list(const std::string& volume)
{
    std::vector<Entry> entries;
    try {
        for (platform::disks::Snapshot& snapshot : platform::disks::snapshots(volume))
            entries.push_back({std::move(snapshot.name), snapshot.created});
    } catch (const platform::SystemError& error) {
        // Only the error number is carried over; exceptions of other types pass through.
        throw Failed(error.number());
    }
    return entries;
}

std::vector<LocalSnapshot> SnapshotListing::timeMachineSnapshots(
    const std::vector<Entry>& entries, const platform::Calendar& calendar)
{
    std::vector<LocalSnapshot> snapshots;
    for (const Entry& entry : entries) {
        if (!entry.name.starts_with(prefix) || !entry.name.ends_with(localEnding))
            continue;
        if (const std::optional<Time> date = entry.date(calendar))
            snapshots.push_back({entry.name, *date});
    }
    // Stable, so snapshots with equal dates keep their order from `entries`.
    std::ranges::stable_sort(snapshots, {}, [](const LocalSnapshot& snapshot) { return snapshot.date.seconds; });
    return snapshots;
}

} // namespace corvane
