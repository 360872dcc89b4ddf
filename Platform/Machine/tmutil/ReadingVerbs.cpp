/*
 * Carries out the tmutil subcommands that report on destinations, backups, snapshots, exclusions
 * and differences between trees. The table at the end ties each verb to its handler and its usage
 * text. Where "-X" is offered, the handler gathers its answers and writes one property list, and
 * otherwise it prints lines of text. Verbs that look for the disks of destinations refresh the
 * disk information first, and the two that show stored backups share one function that gathers
 * them.
 */
#include "Platform/Disks/Disks.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupReport.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/TreeComparison.h"
#include "Platform/Machine/tmutil/Verbs.h"

#include <algorithm>
#include <filesystem>
#include <iostream>

namespace platform::timemachine {
namespace {

/// A property list where "-X" asks for one, else a line for each of its values.
void print(const PropertyDictionary& values, bool asList)
{
    if (asList) {
        std::cout << PropertyList(values).xml();
        return;
    }
    // Values that are neither text nor number are left out of the plain form, so a nested
    // dictionary such as the "Progress" of a backup status shows up only in the property list.
    for (const auto& [key, value] : values) {
        if (value.text())
            std::cout << key << ": " << *value.text() << '\n';
        else if (const std::optional<double> number = value.number())
            std::cout << key << ": " << *number << '\n';
    }
}

// "URL" is there only for a network destination and "MountPoint" only while the disk is attached,
// so a reader has to expect either key to be missing.
PropertyDictionary description(const Destination& destination, const std::string& lastDestinationID)
{
    PropertyDictionary entry{
        {"ID", destination.id},
        {"Name", destination.volumeName},
        {"Kind", destination.isNetwork() ? "Network" : "Local"},
        {"LastDestination", destination.id == lastDestinationID ? 1 : 0},
    };
    if (destination.isNetwork())
        entry["URL"] = repairedUTF8(destination.networkURL);
    const std::optional<disks::Disk> disk = diskOf(destination);
    if (disk && disk->isAttached())
        entry["MountPoint"] = disk->point;
    return entry;
}

void destinationInfo(const Arguments& arguments)
{
    disks::refresh();
    const BackupPreferences preferences = BackupPreferences::read();
    PropertyArray entries;
    for (const Destination& destination : preferences.destinations)
        entries.push_back(description(destination, preferences.lastDestinationID));
    // The property list is written even without destinations, with an empty array; the sentence
    // about none belongs to the plain form.
    if (arguments.has("-X")) {
        std::cout << PropertyList(PropertyDictionary{{"Destinations", entries}}).xml();
        return;
    }
    if (entries.empty())
        std::cout << "No destinations configured.\n";
    for (const PropertyList& entry : entries) {
        std::cout << "====================================================\n";
        print(*entry.dictionary(), false);
    }
}

void status(const Arguments& arguments)
{
    print(*BackupStatus::current().dictionary(), arguments.has("-X"));
    // Lines of the report after the property list would make the output unreadable as XML, so "-X"
    // ends here.
    if (arguments.has("-X"))
        return;
    // Where there is no latest report, a default one supplies the lines.
    for (const std::string& line : BackupReport::latest().value_or(BackupReport()).lines())
        std::cout << line << '\n';
}

// The date is kept beside the folder so that latestBackup can compare backups without taking paths
// apart.
struct MountedBackup {
    Time date;
    std::string folder;
};

/// Where the machine shows the backups of all destinations that are there.
std::vector<MountedBackup> mountedBackups()
{
    disks::refresh();
    std::vector<MountedBackup> backups;
    for (const Destination& destination : BackupPreferences::read().destinations) {
        const std::optional<disks::Disk> disk = diskOf(destination);
        // Destinations whose disk is missing or not attached add nothing, so the result can be
        // empty.
        if (!disk || !disk->isAttached())
            continue;
        const std::string volume = paths::append(machine::path(machine::mountedBackups), disk->volumeUUID);
        for (const StoredBackup& backup : backupsOn(disk->point)) {
            // The same name serves for two levels: the backup 2024-03-05-141502 becomes
            // UUID/2024-03-05-141502.backup/2024-03-05-141502.backup below the folder for mounted
            // backups. The path is put together without a check that it exists.
            const std::string folder = backup.name + ".backup";
            backups.push_back({backup.date, paths::append(paths::append(volume, folder), folder)});
        }
    }
    return backups;
}

void listBackups(const Arguments&)
{
    for (const MountedBackup& backup : mountedBackups())
        std::cout << backup.folder << '\n';
}

void latestBackup(const Arguments&)
{
    const std::vector<MountedBackup> backups = mountedBackups();
    // The backups are grouped by destination, so the last in the list need not be the newest, and
    // all dates have to be compared.
    const auto latest = std::max_element(
        backups.begin(), backups.end(), [](const MountedBackup& a, const MountedBackup& b) { return a.date < b.date; });
    // Without any backup nothing is printed, and the verb still succeeds.
    if (latest != backups.end())
        std::cout << latest->folder << '\n';
}

void listLocalSnapshots(const Arguments&)
{
    std::cout << "Snapshots for disk /:\n";
    // The snapshots are those of the data volume, whatever the arguments say.
    for (const disks::Snapshot& snapshot : disks::snapshots(machine::dataVolume))
        std::cout << snapshot.name << '\n';
}

void listLocalSnapshotDates(const Arguments&)
{
    std::cout << "Snapshot dates for all disks:\n";
    // The date comes from the time of creation, not from the snapshot's name.
    for (const disks::Snapshot& snapshot : disks::snapshots(machine::dataVolume))
        std::cout << nameOfDate(snapshot.created) << '\n';
}

void isExcluded(const Arguments& arguments)
{
    arguments.item(0);
    // The preferences are read once, so all items are judged by the same exclusions.
    const Exclusions exclusions(BackupPreferences::read());
    PropertyArray answers;
    for (const std::string& path : arguments.items) {
        // A relative path is taken from the working directory before the test. The answer repeats
        // the path as it was given, so that callers can match it to their arguments.
        const bool covers = exclusions.covers(
            paths::standardized(path.starts_with('/') ? path : std::filesystem::absolute(path).string()));
        answers.push_back(PropertyDictionary{{"Path", path}, {"IsExcluded", covers ? 1 : 0}});
        // Plain answers appear item by item, while the property list waits until all items are
        // judged.
        if (!arguments.has("-X"))
            std::cout << (covers ? "[Excluded]    " : "[Included]    ") << path << '\n';
    }
    if (arguments.has("-X"))
        std::cout << PropertyList(answers).xml();
}

void machineDirectory(const Arguments&)
{
    disks::refresh();
    std::cout << attachCurrentDestination() << '\n';
}

PropertyDictionary item(const std::string& path, const std::optional<std::int64_t>& size)
{
    // An unknown size leaves the key out, so it can't be mistaken for a size of zero.
    PropertyDictionary item{{"Path", path}};
    if (size)
        item["Size"] = *size;
    return item;
}

PropertyDictionary description(const TreeDifference& difference)
{
    using Kind = TreeDifference::Kind;
    // An added or removed item exists on one side only and has one entry. What remains is an item
    // on both sides, which gets its newer and older form and the list of what differs.
    if (difference.kind == Kind::added)
        return {{"AddedItem", item(difference.path, difference.size)}};
    if (difference.kind == Kind::removed)
        return {{"RemovedItem", item(difference.path, difference.size)}};
    return {{"NewerItem", item(difference.path, difference.size)},
        {"OlderItem", item(difference.olderPath, difference.olderSize)},
        {"Differences", PropertyArray(difference.differences.begin(), difference.differences.end())}};
}

void compare(const Arguments& arguments)
{
    PropertyArray changes;
    // The older tree comes first, then the newer. Differences arrive one at a time, so the plain
    // form prints while the comparison still runs.
    compareTrees(arguments.item(0), arguments.item(1), [&](const TreeDifference& difference) {
        // The number of the kind picks the sign: 0 gives "+", 1 gives "-" and 2 gives "!". A new
        // or reordered kind needs this text changed with it.
        if (arguments.has("-X"))
            changes.push_back(description(difference));
        else
            std::cout << "+-!"[static_cast<int>(difference.kind)] << ' ' << difference.path << '\n';
    });
    if (arguments.has("-X"))
        std::cout << PropertyList(PropertyDictionary{{"Changes", changes}}).xml();
}

void printUniqueSize(const Arguments& arguments)
{
    arguments.item(0);
    // Each item is measured by itself, with no total at the end.
    for (const std::string& path : arguments.items)
        std::cout << uniqueSize(path) << "  " << path << '\n';
}

} // namespace

// Brackets in a usage text mark what may be left out, and "..." what may be repeated.
const std::map<std::string, Verb> readingVerbs = {
    {"compare", {compare, "[-X] OLDER NEWER"}},
    {"destinationinfo", {destinationInfo, "[-X]"}},
    {"isexcluded", {isExcluded, "[-X] ITEM..."}},
    {"latestbackup", {latestBackup, ""}},
    {"listbackups", {listBackups, ""}},
    {"listlocalsnapshotdates", {listLocalSnapshotDates, "[VOLUME]"}},
    {"listlocalsnapshots", {listLocalSnapshots, "[VOLUME]"}},
    {"machinedirectory", {machineDirectory, ""}},
    {"status", {status, "[-X]"}},
    {"uniquesize", {printUniqueSize, "ITEM..."}},
};

} // namespace platform::timemachine
