/*
 * Translates the backup preferences between their structs and a property list on disk. Reading is
 * lenient: an entry that is absent or of the wrong type becomes a default instead of an error.
 * Changes go through one read, edit and write cycle under a lock, and the whole list is encoded
 * anew each time. Reading takes no lock unless the list can't be parsed; then it goes through the
 * same cycle, which leaves a readable file behind.
 */
#include "Platform/Machine/BackupPreferences.h"

#include "Platform/Disks/StateFile.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/MachineLock.h"

#include <algorithm>

namespace platform::timemachine {
namespace {

std::string file() { return machine::path(machine::timeMachinePreferences); }

std::string text(const PropertyList& list, const char* key)
{
    // A missing key and a value that isn't text both give an empty string, which is also what a
    // field that setUnlessEmpty left out comes back as.
    const PropertyList* value = list[key];
    return value && value->text() ? *value->text() : "";
}

std::optional<Time> date(const PropertyList& list, const char* key)
{
    const PropertyList* value = list[key];
    return value ? value->date() : std::nullopt;
}

std::vector<Time> dates(const PropertyList& list, const char* key)
{
    std::vector<Time> found;
    const PropertyList* values = list[key];
    if (values && values->array()) {
        for (const PropertyList& value : *values->array()) {
            if (value.date())
                found.push_back(*value.date());
        }
    }
    // The fields of Destination promise ascending dates, and the file may hold them in another
    // order.
    std::sort(found.begin(), found.end());
    return found;
}

PropertyArray array(const std::vector<Time>& times) { return {times.begin(), times.end()}; }

void setUnlessEmpty(PropertyDictionary& dictionary, const char* key, const std::string& value)
{
    // Leaving the key out loses nothing, since text() reads a missing key as empty. Names of
    // volumes need not be valid UTF-8, but a text in a property list must be, hence the repair.
    if (!value.empty())
        dictionary[key] = repairedUTF8(value);
}

void setIfAny(PropertyDictionary& dictionary, const char* key, const std::optional<Time>& value)
{
    if (value)
        dictionary[key] = *value;
}

PropertyList encoded(const Destination& destination)
{
    PropertyDictionary entry{
        {"DestinationID", destination.id},
        {"DestinationUUIDs", PropertyArray{destination.volumeUUID}},
        {"SnapshotDates", array(destination.backups)},
        {"AttemptDates", array(destination.attempts)},
    };
    setUnlessEmpty(entry, "LastKnownVolumeName", destination.volumeName);
    setUnlessEmpty(entry, "NetworkURL", destination.networkURL);
    setIfAny(entry, "LastBackupActivity", destination.lastActivity);
    setIfAny(entry, "ReferenceLocalSnapshotDate", destination.referenceSnapshot);
    setIfAny(entry, "PreviousLocalSnapshotDate", destination.previousSnapshot);
    if (destination.isForeign)
        entry["BelongsToOtherComputer"] = true;
    return entry;
}

Destination decodedDestination(const PropertyList& entry)
{
    const PropertyList* uuids = entry["DestinationUUIDs"];
    // Checked from left to right, so that front() is reached only in an array that has an element.
    // Of several UUIDs the first one counts.
    const bool hasUUID = uuids && uuids->array() && !uuids->array()->empty() && uuids->array()->front().text();
    // The presence of BelongsToOtherComputer alone makes a destination foreign, whatever its
    // value. That is why encoded leaves the key out for the machine's own backups instead of
    // writing false.
    return {.id = text(entry, "DestinationID"),
        .volumeName = text(entry, "LastKnownVolumeName"),
        .volumeUUID = hasUUID ? *uuids->array()->front().text() : "",
        .networkURL = text(entry, "NetworkURL"),
        .backups = dates(entry, "SnapshotDates"),
        .isForeign = entry["BelongsToOtherComputer"] != nullptr,
        .attempts = dates(entry, "AttemptDates"),
        .lastActivity = date(entry, "LastBackupActivity"),
        .referenceSnapshot = date(entry, "ReferenceLocalSnapshotDate"),
        .previousSnapshot = date(entry, "PreviousLocalSnapshotDate")};
}

PropertyList encoded(const BackupPreferences& preferences)
{
    PropertyArray destinations;
    for (const Destination& destination : preferences.destinations)
        destinations.push_back(encoded(destination));
    PropertyArray skipped;
    // Stored as bytes, not as repaired text: a path that was altered would no longer match the
    // item that it excludes.
    for (const std::string& path : preferences.skippedPaths)
        skipped.push_back(PropertyData{path});
    // The file is replaced by what is listed here, so a new field of BackupPreferences needs a
    // line here and one in decodedPreferences, or the next change drops it.
    PropertyDictionary list{
        {"Destinations", destinations},
        {"AutoBackup", preferences.isAutomatic},
        {"AutoBackupInterval", preferences.interval},
        {"RequiresACPower", false},
        {"SkipPaths", skipped},
    };
    setUnlessEmpty(list, "LastDestinationID", preferences.lastDestinationID);
    setUnlessEmpty(list, "LocalizedDiskImageVolumeName", preferences.diskImageVolumeName);
    setIfAny(list, "LastBackupActivity", preferences.lastActivity);
    return list;
}

BackupPreferences decodedPreferences(const PropertyList& list)
{
    BackupPreferences preferences;
    if (const PropertyList* destinations = list["Destinations"]; destinations && destinations->array()) {
        for (const PropertyList& entry : *destinations->array())
            preferences.destinations.push_back(decodedDestination(entry));
    }
    // Only a number 0 switches automatic backups off. A missing key keeps the struct's default,
    // and a value that is no number counts as 1; both mean on.
    if (const PropertyList* value = list["AutoBackup"])
        preferences.isAutomatic = value->number().value_or(1) != 0;
    if (const PropertyList* value = list["AutoBackupInterval"])
        preferences.interval = value->number().value_or(BackupPreferences::hourly);
    if (const PropertyList* skipped = list["SkipPaths"]; skipped && skipped->array()) {
        for (const PropertyList& path : *skipped->array()) {
            if (path.data())
                preferences.skippedPaths.push_back(path.data()->bytes);
        }
    }
    preferences.lastDestinationID = text(list, "LastDestinationID");
    preferences.diskImageVolumeName = text(list, "LocalizedDiskImageVolumeName");
    preferences.lastActivity = date(list, "LastBackupActivity");
    return preferences;
}

} // namespace

Destination* BackupPreferences::find(const std::string& id)
{
    const auto found = std::find_if(
        destinations.begin(), destinations.end(), [&](const Destination& destination) { return destination.id == id; });
    // Points into the vector: adding or removing destinations can invalidate it. Null if no
    // destination has this ID.
    return found == destinations.end() ? nullptr : &*found;
}

std::optional<std::string> BackupPreferences::loss() const
{
    // A list that was started afresh has no last activity. Once one is recorded, the message ends,
    // even though the damaged copy may still exist.
    if (lastActivity || !files::exists(disks::damagedCopy(file())))
        return std::nullopt;
    return "The list of backup disks was damaged. Add the disks again. "
           "What was excluded by its path is backed up again.";
}

BackupPreferences BackupPreferences::read()
{
    try {
        return decodedPreferences(disks::readStateList(file()));
    } catch (const PropertyListError&) {
        // The edit changes nothing and only hands out what change has decoded. Its purpose is the
        // write that follows, after which the next read finds a list that it can parse.
        BackupPreferences preferences;
        change([&](const BackupPreferences& mended) { preferences = mended; });
        return preferences;
    }
}

void BackupPreferences::change(const std::function<void(BackupPreferences&)>& edit, bool waitsForDisk)
{
    // Taken before the file is read and held until it is written. Otherwise two processes could
    // start from the same list, and the later write would undo the other's edit.
    const MachineLock lock("preferences");
    BackupPreferences preferences = decodedPreferences(disks::readStateListForChange(file()));
    // If the edit throws, nothing has been written yet and the file stays as it was.
    edit(preferences);
    files::createFolders(paths::parent(file()), 0700);
    disks::writeStateFile(file(), encoded(preferences).binary(), waitsForDisk);
}

} // namespace platform::timemachine
