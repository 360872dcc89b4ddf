/*
 * Lists every backup of the merged list, using what is mounted to fill in the points. It also
 * answers for a single destination straight from the preferences.
 */
#include "Sources/Index/PreferencesBackupCatalog.h"

#include "Platform/Foundation/Files.h"

#include <algorithm>

namespace corvane {

using platform::Time;

std::vector<BackupPoint> PreferencesBackupCatalog::list()
{
    MergedBackupList merged =
        MergedBackupList::fromPreferencesFile(options_.preferencesPath, options_.index.get(), options_.now(), false);
    // Stored before the mounted backups are looked up, so `lastList` has the list even if that
    // lookup throws.
    lastList_.setValue(merged);
    return MountedBackups::points(merged.points, options_.mounted(options_.preferredStoreUUID), options_.timeZone);
}

std::vector<Time> PreferencesBackupCatalog::backupDates(const std::string& preferencesPath)
{
    const std::vector<TMDestination> destinations = TMPreferences::parse(platform::files::read(preferencesPath));
    // A destination without a latest date counts as the oldest possible. On a tie the first one
    // wins.
    const auto newest = std::ranges::max_element(destinations, {}, [](const TMDestination& destination) {
        return destination.latestBackupDate().value_or(Time::distantPast()).seconds;
    });
    return newest == destinations.end() ? std::vector<Time>() : newest->backupDates;
}

} // namespace corvane
