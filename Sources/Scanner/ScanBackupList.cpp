/*
 * Reduces Time Machine's preferences and the merged backup list to the destination with the newest
 * backup. Other computers' destinations are trimmed to the merged backups first, and dropped if
 * nothing is left, before the newest is chosen. The file is read once, so that destinations and
 * schedule stem from the same state of it.
 */
#include "Sources/Scanner/ScanBackupList.h"

#include "Platform/Foundation/Files.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <algorithm>

namespace corvane {
namespace {

// A destination without any date ranks below those that have one.
platform::Time newestBackup(const TMDestination& destination)
{
    return destination.latestBackupDate().value_or(platform::Time::distantPast());
}

std::optional<TMSchedule> readSchedule(const std::string& bytes)
{
    // A schedule that can't be parsed costs only the schedule; the rest of the list stays usable.
    try {
        return TMPreferences::parseSchedule(bytes);
    } catch (const std::runtime_error&) {
        return std::nullopt;
    }
}

} // namespace

std::set<std::int64_t> ScanBackupList::keys() const
{
    std::set<std::int64_t> keys;
    for (const platform::Time date : dates)
        keys.insert(epochKey(date));
    return keys;
}

ScanBackupList ScanBackupList::read(const std::string& preferences, ChangeIndexStore* index, platform::Time now)
{
    const std::string bytes = platform::files::read(preferences);
    std::vector<TMDestination> destinations = TMPreferences::parse(bytes);
    const auto merged = MergedBackupList::build(destinations, index, now, false);

    ScanBackupList list;
    // Needed by the loop below, which filters by these keys.
    const std::vector<std::int64_t> mergedKeys = MergedBackupList::keys(merged.points);
    list.mergedKeys.insert(mergedKeys.begin(), mergedKeys.end());
    for (TMDestination& destination : destinations) {
        if (destination.isForeign) // what the index has of it is still this computer's
            std::erase_if(destination.backupDates,
                [&](platform::Time date) { return !list.mergedKeys.contains(epochKey(date)); });
    }
    // Own destinations stay even without backups, so the current one may have an empty list of
    // dates.
    std::erase_if(destinations,
        [](const TMDestination& destination) { return destination.isForeign && destination.backupDates.empty(); });
    const auto current = std::ranges::max_element(destinations, std::less<>(), newestBackup); // the first of equal ones
    if (current != destinations.end()) {
        list.destinationID = current->id;
        list.dates = current->backupDates;
        list.isNetwork = current->networkURL.has_value();
        list.volumeName = current->displayName();
    }
    list.destinationsWithBackups = merged.destinationCount;
    // An empty set differs from none: it says that the index remembers destinations, though none
    // may be left. It has to exist before the loop, which adds to it only if it is there.
    if (merged.hasTags)
        list.knownDestinations.emplace();
    for (const MergedBackupList::Destination& destination : merged.destinations) {
        if (destination.state == MergedBackupList::State::removed)
            list.removedDestinations.insert(destination.id);
        else if (list.knownDestinations)
            list.knownDestinations->insert(destination.id);
    }
    list.schedule = readSchedule(bytes);
    return list;
}

} // namespace corvane
