/*
 * Turns a list of backups into ranges of event IDs and assigns events to them. `make` sorts the
 * points, so its intervals rise and meet without gaps or overlaps; the binary search in `index`
 * depends on that order.
 */
#include "Sources/Backups/BackupInterval.h"

#include <algorithm>

namespace corvane {

std::vector<BackupInterval> BackupIntervals::make(
    const std::vector<BackupPoint>& points, const std::optional<std::string>& storeUUID)
{
    std::vector<const BackupPoint*> known;
    for (const BackupPoint& point : points) {
        const bool isOfStore = !storeUUID || !point.fsEventStoreUUID || point.fsEventStoreUUID == storeUUID;
        if (point.lastEventID && isOfStore)
            known.push_back(&point);
    }
    // Points with the same ID keep their given order and form an interval that contains no event.
    std::ranges::stable_sort(known, {}, [](const BackupPoint* point) { return *point->lastEventID; });

    std::vector<BackupInterval> intervals;
    // Each inner point ends one interval and begins the next: the IDs 100, 250 and 400 give 101 to
    // 250 and 251 to 400. Fewer than two points give no interval.
    for (std::size_t newer = 1; newer < known.size(); ++newer)
        intervals.push_back(
            {*known[newer - 1], *known[newer], *known[newer - 1]->lastEventID, *known[newer]->lastEventID});
    return intervals;
}

std::optional<std::size_t> BackupIntervals::index(const std::vector<BackupInterval>& intervals, std::uint64_t eventID)
{
    // Finds the first interval that doesn't end before the event. With those intervals, 250 finds
    // the first and 251 the second; 100 also finds the first, but `contains` turns it down.
    const auto interval = std::ranges::lower_bound(intervals, eventID, {}, &BackupInterval::upperInclusive);
    if (interval == intervals.end() || !interval->contains(eventID))
        return std::nullopt;
    return static_cast<std::size_t>(interval - intervals.begin());
}

std::map<std::optional<std::size_t>, std::vector<ChangeEvent>> BackupIntervals::group(
    const std::vector<ChangeEvent>& events, const std::vector<BackupInterval>& intervals)
{
    std::map<std::optional<std::size_t>, std::vector<ChangeEvent>> groups;
    for (const ChangeEvent& event : events)
        groups[index(intervals, event.eventID)].push_back(event);
    return groups;
}

} // namespace corvane
