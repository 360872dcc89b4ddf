#include "Platform/Machine/Destinations.h"

#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/Backup.h"
#include "Platform/Machine/BackupVolume.h"

#include <algorithm>

namespace platform::timemachine {
namespace {

constexpr std::string_view serverScheme = "smb://";
constexpr const char* imageVolumeName = "Time Machine Backups";
constexpr const char* imageName = "Mac.sparsebundle";

/// A share has one disk image for this machine, found again after the machine has forgotten it.
disks::Disk imageOnShare(const std::string& url)
{
    const std::string_view address = std::string_view(url).substr(serverScheme.size());
    const std::size_t slash = address.find('/');
    const std::string host(address.substr(0, slash));
    const std::string share(slash == std::string_view::npos ? "" : address.substr(slash + 1));
    if (host.empty() || share.empty() || share.find('/') != std::string::npos || host == ".." || share == "..")
        throw BackupError(concat("Not a server's share: ", url));
    if (!files::isFolder(shareFolder(host, share)))
        throw BackupError(concat("The server does not answer: ", url));

    const std::string image = paths::append(shareFolder(host, share), imageName);
    for (const disks::Disk& disk : disks::DiskRegistry::read().disks) {
        if (disk.image == image)
            return disk;
    }
    return disks::makeDisk(imageVolumeName, image);
}

} // namespace

std::string shareFolder(const std::string& host, const std::string& share)
{
    return paths::append(paths::append(machine::path("/Network"), host), share);
}

Destination addDestination(const std::string& place)
{
    const bool isNetwork = place.starts_with(serverScheme);
    if (!isNetwork && paths::isInside(machine::dataVolumeFolder(), paths::real(place).value_or(place)))
        throw BackupError(concat("Backups need a place of their own, not one that holds the files: ", place));
    const disks::Disk disk = isNetwork ? imageOnShare(place) : disks::adoptFolder(place);
    Destination added{.id = newUUID(), .volumeName = disk.volumeName, .volumeUUID = disk.volumeUUID};
    if (isNetwork)
        added.networkURL = place;
    if (disk.isAttached()) {
        for (const StoredBackup& backup : backupsOn(disk.point))
            added.backups.push_back(backup.date);
    }
    BackupPreferences::change([&](BackupPreferences& preferences) {
        const auto known = std::find_if(preferences.destinations.begin(), preferences.destinations.end(),
            [&](const Destination& other) { return other.volumeUUID == added.volumeUUID; });
        if (known != preferences.destinations.end()) {
            added = *known;
            return;
        }
        preferences.destinations.push_back(added);
        if (isNetwork)
            preferences.diskImageVolumeName = disk.volumeName;
    });
    return added;
}

bool removeDestination(const std::string& id)
{
    bool isRemoved = false;
    BackupPreferences::change([&](BackupPreferences& preferences) {
        isRemoved = std::erase_if(preferences.destinations,
                        [&](const Destination& destination) { return destination.id == id; }) != 0;
    });
    return isRemoved;
}

std::optional<disks::Disk> diskOf(const Destination& destination)
{
    const disks::DiskRegistry registry = disks::DiskRegistry::read();
    const disks::Disk* disk = registry.find(destination.volumeUUID);
    return disk ? std::optional(*disk) : std::nullopt;
}

bool deleteBackupOf(const Destination& destination, const std::string& name)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    if (!disk || !disk->isAttached())
        return false;
    const std::vector<StoredBackup> backups = backupsOn(disk->point);
    const auto backup =
        std::find_if(backups.begin(), backups.end(), [&](const StoredBackup& one) { return one.name == name; });
    if (backup == backups.end())
        return false;
    deleteBackup(*backup);
    rememberBackups(destination);
    return true;
}

void rememberBackups(const Destination& destination,
    const std::function<void(BackupPreferences&, Destination&)>& alsoChange, bool waitsForDisk)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    if (!disk || !disk->isAttached())
        return;
    disks::updateBackupMounts(disk->volumeUUID);
    BackupPreferences::change(
        [&](BackupPreferences& preferences) {
            Destination* remembered = preferences.find(destination.id);
            if (!remembered)
                return;
            remembered->backups.clear();
            for (const StoredBackup& backup : backupsOn(disk->point))
                remembered->backups.push_back(backup.date);
            if (alsoChange)
                alsoChange(preferences, *remembered);
        },
        waitsForDisk);
}

std::string attachCurrentDestination()
{
    BackupPreferences preferences = BackupPreferences::read();
    if (preferences.destinations.empty())
        throw BackupError("No backup destination is set up.");
    const Destination* current = preferences.find(preferences.lastDestinationID);
    if (!current)
        current = &preferences.destinations.front();
    const std::optional<disks::Disk> disk = diskOf(*current);
    const bool canAttach = disk && (disk->isAttached() || (current->isNetwork() && files::exists(disk->shelf)));
    if (!canAttach)
        throw BackupError("The backup disk is not available.");
    return disks::attach(disk->volumeUUID).point;
}

} // namespace platform::timemachine
