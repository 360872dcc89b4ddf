/*
 * Tells which destination each backup of a merged list belongs to, for lists with at least two
 * destinations. With fewer, `byKey` stays empty and `names` returns nothing.
 */
#include "Sources/StoreBrowser/BrowseDestinations.h"

#include "Sources/Backups/MergedBackupList.h"

#include <algorithm>

namespace corvane {

BrowseDestinations BrowseDestinations::fromList(const MergedBackupList& list)
{
    BrowseDestinations result{list.isMerged, list.destinationCount, {}};
    if (list.destinationCount < 2)
        return result;
    for (const MergedBackupList::Point& point : list.points) {
        const auto known =
            std::ranges::find(list.destinations, point.destinationID, &MergedBackupList::Destination::id);
        // A point with an unlisted destination still gets its entry, without a name; `names`
        // leaves it out.
        const auto name = known == list.destinations.end() ? std::nullopt : known->volumeName;
        // For points with equal keys, the first one wins.
        result.byKey.try_emplace(point.key(), Destination{point.destinationID, name});
    }
    return result;
}

std::map<std::int64_t, std::string> BrowseDestinations::names() const
{
    std::map<std::int64_t, std::string> names;
    for (const auto& [key, destination] : byKey) {
        if (destination.name)
            names.emplace(key, *destination.name);
    }
    return names;
}

} // namespace corvane
