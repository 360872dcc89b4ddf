/*
 * Lists the snapshots through two injected functions: the volume's own listing first, and the
 * dates from `tmutil` when that listing fails or is empty. dates() is derived from snapshots(), so
 * both follow the same choice and order, and each call asks anew.
 */
#include "Sources/Index/Sampling/TMLocalSnapshots.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Sources/Backups/Disks/SnapshotListing.h"
#include "Sources/Backups/TimeMachine/TMUtilLists.h"

#include <algorithm>
#include <iterator>

namespace corvane {

using platform::Time;

TMLocalSnapshots::TMLocalSnapshots(bool strict)
    : TMLocalSnapshots(
          strict, [] { return LocalSnapshot::list(platform::machine::dataVolume); },
          [](bool isStrict) { return TMUtil::localSnapshotDates(isStrict, 30); })
{}

TMLocalSnapshots::TMLocalSnapshots(bool strict, VolumeList volumeList, TMUtilDates tmutilDates)
    : strict_(strict), volumeList_(std::move(volumeList)), tmutilDates_(std::move(tmutilDates))
{}

std::vector<Time> TMLocalSnapshots::dates()
{
    std::vector<Time> dates;
    std::ranges::transform(snapshots(), std::back_inserter(dates), &LocalSnapshot::date);
    return dates;
}

std::vector<LocalSnapshot> TMLocalSnapshots::snapshots()
{
    std::vector<LocalSnapshot> snapshots;
    try {
        // Only SnapshotListing::Failed leads on to `tmutil`; other exceptions reach the caller.
        snapshots = volumeList_();
    } catch (const SnapshotListing::Failed&) {
        // The tool may still know them.
    }
    if (!snapshots.empty())
        return snapshots;
    // Read once, so that all dates of one answer are converted with the same calendar.
    const platform::Calendar calendar = platform::Calendar::current();
    for (const Time date : tmutilDates_(strict_))
        snapshots.push_back(LocalSnapshot::forDate(date, calendar));
    return snapshots;
}

} // namespace corvane
