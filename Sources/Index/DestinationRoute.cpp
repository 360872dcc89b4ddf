/*
 * Finds out which of several destinations holds a backup, and how its disk can be recognised. A
 * backup's name leads to a point of the merged list, the point gives a destination ID, and the ID
 * gives volume UUIDs and a name from the preferences. The resolver repeats this path at each call
 * with preferences and tags read afresh, and keeps only a shared index handle and a path between
 * calls.
 */
#include "Sources/Index/DestinationRoute.h"

#include "Platform/Foundation/Files.h"
#include "Sources/Backups/BackupDate.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Index/Store/ReadOnlyIndex.h"

#include <algorithm>
#include <memory>

namespace corvane {
namespace {

template <class Destination>
const Destination* find(const std::vector<Destination>& destinations, const std::string& id)
{
    const auto found = std::find_if(
        destinations.begin(), destinations.end(), [&](const Destination& other) { return other.id == id; });
    return found == destinations.end() ? nullptr : &*found;
}

// Without a store, or where the store fails with a `StoreError`, the answer is the same as for no
// tags, so the merged list is then built from the preferences alone.
std::optional<DestinationTags> readTags(ReadOnlyIndex& index)
{
    try {
        const std::shared_ptr<ChangeIndexStore> store = index.store();
        return store ? store->loadDestinationTags() : std::nullopt;
    } catch (const ChangeIndexStore::StoreError&) {
        return std::nullopt;
    }
}

std::optional<std::string> destinationOf(
    const std::string& backup, const MergedBackupList& list, const platform::Calendar& calendar)
{
    // By name first: a name from the hour that comes twice when the clocks go back has two dates.
    const auto named = std::ranges::find_if(list.points, [&](const MergedBackupList::Point& point) {
        return MountedBackups::folderName(point.date, calendar) == backup;
    });
    if (named != list.points.end())
        return named->destinationID;
    // A name that equals no point's folder name is still read as a date and looked up by its key.
    // Text that gives no date ends in nullopt.
    const std::optional<platform::Time> date = TMUtil::backupDate(backup, calendar);
    return date ? list.destinationOf(epochKey(*date)) : std::nullopt;
}

} // namespace

std::optional<DestinationRoute> DestinationRoute::route(const VersionSource& source, const MergedBackupList& list,
    const std::vector<TMDestination>& destinations, const platform::Calendar& calendar)
{
    // A route exists only for a backup, with at least two destinations and a list that is really
    // merged. Otherwise the caller gets nullopt.
    if (source.kind != VersionSource::Kind::backup || list.destinationCount < 2 || !list.isMerged)
        return std::nullopt;
    const std::optional<std::string> id = destinationOf(source.name, list, calendar);
    // This differs from nullopt: there are several destinations to choose from, but the backup
    // could not be tied to one. The default route says so with `isListed` false and no UUIDs.
    if (!id)
        return DestinationRoute();
    if (const TMDestination* destination = find(destinations, *id)) {
        const std::optional<std::string> shown = destination->displayName();
        return DestinationRoute{.volumeUUIDs = destination->volumeUUIDs,
            .name = shown ? *shown : destination->volumeName.value_or(""),
            .isNetwork = destination->networkURL.has_value(),
            .isListed = true};
    }
    // The merged list can name a destination that the given preferences lack. Its UUIDs stay empty
    // then, and the volume name is all there is to recognise it by.
    const MergedBackupList::Destination* known = find(list.destinations, *id);
    return DestinationRoute{.name = known ? known->volumeName.value_or("") : "", .isListed = true};
}

DestinationRoute::Resolver DestinationRoute::makeResolver(
    const std::string& storePath, const std::string& preferencesPath)
{
    // Copies of the returned function share this one index object, which lives as long as the last
    // of them.
    const auto index = std::make_shared<ReadOnlyIndex>(storePath);
    return [index, preferencesPath](const VersionSource& source) -> std::optional<DestinationRoute> {
        if (source.kind != VersionSource::Kind::backup)
            return std::nullopt;
        try {
            std::vector<TMDestination> destinations = TMPreferences::parse(platform::files::read(preferencesPath));
            // This has to come before `build`, which gets these same destinations.
            for (TMDestination& destination : destinations)
                destination.isForeign = false; // another computer's backups can be read as well
            return route(
                source, MergedBackupList::build(destinations, readTags(*index), platform::Time::now()), destinations);
        } catch (const std::runtime_error&) {
            return std::nullopt; // preferences that can't be read
        }
    };
}

} // namespace corvane
