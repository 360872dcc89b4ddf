/*
 * Manages the places that backups go to: adds, checks, takes over and forgets them. The
 * preferences tie a destination to its disk by the volume's UUID alone, and `diskOf` looks the
 * disk up in the registry on each call. Which backups exist and whose they are is read from the
 * volume itself; the preferences hold a copy of it, which `addDestination` fills and
 * `rememberBackups` renews. Most checks therefore go from destination to disk, then to whether it
 * is attached, and only then to the volume.
 */
#include "Platform/Machine/Destinations.h"

#include "Platform/Disks/KernelMounts.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupReport.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/DiskFitness.h"
#include "Platform/Machine/Exclusions.h"

#include <algorithm>
#include <cerrno>

namespace platform::timemachine {
namespace {

constexpr std::string_view serverScheme = "smb://";
constexpr const char* imageVolumeName = "Time Machine Backups";
// An existing image is found by this name, so changing it would leave the backups in older images
// behind.
constexpr const char* imageName = "Mac.sparsebundle";

/// The folder that stands for the share "smb://HOST/SHARE" on a practice machine, if it serves that.
std::optional<std::string> servedShare(std::string_view url)
{
    if (!url.starts_with(serverScheme))
        return std::nullopt;
    url.remove_prefix(serverScheme.size());
    const std::size_t slash = url.find('/');
    const std::string host(url.substr(0, slash));
    const std::string share(slash == std::string_view::npos ? "" : url.substr(slash + 1));
    if (host.empty() || share.empty() || share.find('/') != std::string::npos || host == ".." || share == "..")
        return std::nullopt;
    const std::string folder = shareFolder(host, share);
    return files::isFolder(folder) ? std::optional(folder) : std::nullopt;
}

/// A share has one disk image for this machine, found again after the machine has forgotten it.
disks::Disk imageOnShare(const std::string& share)
{
    const std::string image = paths::append(share, imageName);
    // Looking for the image's path first gives a share that is added twice the same disk, and so
    // the same volume UUID, by which `addDestination` knows it again.
    for (const disks::Disk& disk : disks::DiskRegistry::read().disks) {
        if (disk.image == image)
            return disk;
    }
    return disks::makeDisk(imageVolumeName, image);
}

/// Whether `place` has files that are backed up now. A destination is left out of all backups, and so would they be.
bool holdsUsersFiles(const std::string& place)
{
    // Names with a leading dot don't count, so a folder that holds only ".DS_Store" passes as
    // empty. Neither does a folder that is excluded from backups already.
    return paths::isInside(place, machine::dataVolumeFolder()) &&
           !Exclusions(BackupPreferences::read()).covers(place) &&
           std::ranges::any_of(
               files::contentsIfReadable(place), [](const std::string& name) { return !name.starts_with('.'); });
}

disks::Disk adoptedFolder(const std::string& folder)
{
    if (folder.find("://") != std::string::npos && !files::exists(folder))
        throw BackupError(concat("Backups can't be made to the address ", folder,
            folder.starts_with(serverScheme) ? ". SMB shares don't keep exact dates. Use a disk, or an NFS share."
                                             : ". Mount the share, and choose a folder on it."));
    // Links are resolved first, since the checks below compare where places lie. A link to a
    // folder above the user's files would otherwise slip past the next one.
    const std::string place = paths::real(folder).value_or(folder);
    // The reverse of the question in `holdsUsersFiles`: here the data volume lies inside the
    // chosen place.
    if (paths::isInside(machine::dataVolumeFolder(), place))
        throw BackupError(concat("Backups need a place of their own, not one that holds the files: ", folder));
    // Existing backups must stay readable, also on a disk that is full or read-only by now.
    if (!files::isFolder(place) || backupsOn(place).empty()) {
        if (holdsUsersFiles(place))
            throw BackupError(
                concat("The files in ", folder, " would no longer be backed up. Choose an empty folder."));
        if (const std::optional<std::string> reason = whyUnfitForBackups(place))
            throw BackupError(*reason);
    }
    // Comes after all the checks, so that a refused place is not adopted.
    const disks::Disk disk = disks::adoptFolder(place);
    // When the folder is no destination any more, it is backed up again, but the backups in it are not.
    if (paths::isInside(place, machine::dataVolumeFolder()))
        Exclusions::mark(disks::snapshotFolder(place), true);
    return disk;
}

/// A disk whose folder may not be read counts as detached. One that may stop answering is not asked why.
bool isForbidden(const disks::Disk& disk)
{
    try {
        if (!disks::mayStopAnswering(disk.point))
            disks::requireInPlace(disk);
    } catch (const SystemError& error) {
        // Only a denied permission counts. Other errors give false, and `refusalOf` goes on with
        // its next checks.
        return error.number() == EACCES;
    } catch (const disks::DiskError&) {
        // It is not there.
    }
    return false;
}

/// What the volume itself says of its backups.
void readBackups(Destination& destination, const std::string& point)
{
    destination.isForeign = belongsToOtherComputer(point);
    // Built anew each time, so that the dates of deleted backups disappear.
    destination.backups.clear();
    for (const StoredBackup& backup : backupsOn(point))
        destination.backups.push_back(backup.date);
}

/// Runs `action`, and turns the failures of lower layers into the one kind that callers expect.
template <class Action>
auto withBackupErrors(const Action& action)
{
    // Exceptions of other kinds pass through unchanged. `return` also works for an action that
    // returns nothing.
    try {
        return action();
    } catch (const SystemError& error) {
        throw BackupError(error.what());
    } catch (const disks::DiskError& error) {
        throw BackupError(error.what());
    }
}

} // namespace

std::string shareFolder(const std::string& host, const std::string& share)
{
    // "nas" and "backups" give "/Network/nas/backups" within the machine root.
    return paths::append(paths::append(machine::path("/Network"), host), share);
}

Destination addDestination(const std::string& place)
{
    const std::optional<std::string> share = servedShare(place);
    const disks::Disk disk = withBackupErrors([&] {
        computerUUID(); // made now, since the first backup may find the user's disk full
        return share ? imageOnShare(*share) : adoptedFolder(place);
    });
    Destination added{.id = newUUID(), .volumeName = disk.volumeName, .volumeUUID = disk.volumeUUID};
    if (share)
        added.networkURL = place;
    // A detached disk can't be asked, so its list stays empty until `rememberBackups` runs with
    // the disk attached.
    if (disk.isAttached())
        withBackupErrors([&] { readBackups(added, disk.point); });
    BackupPreferences::change([&](BackupPreferences& preferences) {
        // Compares volumes, because the id in `added` was made a moment ago and can't match. A
        // known destination is returned with its old id, and the new one is dropped.
        const auto known = std::find_if(preferences.destinations.begin(), preferences.destinations.end(),
            [&](const Destination& other) { return other.volumeUUID == added.volumeUUID; });
        if (known != preferences.destinations.end()) {
            added = *known;
            return;
        }
        preferences.destinations.push_back(added);
        if (share)
            preferences.diskImageVolumeName = disk.volumeName;
    });
    return added;
}

bool removeDestination(const std::string& id)
{
    // Holds a copy, since the pointer from `find` is no longer good once the entry is erased. The
    // disk is given up only after the preferences have changed, so an interruption leaves an
    // adopted folder without a destination, not a destination without its disk.
    std::optional<Destination> removed;
    BackupPreferences::change([&](BackupPreferences& preferences) {
        if (const Destination* destination = preferences.find(id))
            removed = *destination;
        std::erase_if(preferences.destinations, [&](const Destination& destination) { return destination.id == id; });
    });
    // An adopted folder becomes an ordinary folder again.
    if (const std::optional<disks::Disk> disk = removed ? diskOf(*removed) : std::nullopt; disk && disk->shelf.empty())
        disks::destroy(disk->volumeUUID);
    return removed.has_value();
}

std::optional<std::string> refusalOf(const Destination& destination)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    if (!disk)
        return "The list of disks was damaged. Add the backup disk again.";
    // Asked before `isAttached`: a disk whose folder may not be read counts as detached, and the
    // next check would return without a reason.
    if (isForbidden(*disk))
        return concat("The backups in ", disk->point, " can't be read: ", errorText(EACCES), ".");
    // The volume is asked for its owner only if it is attached. No refusal therefore doesn't prove
    // that the backups are this computer's.
    if (!disk->isAttached() || !withBackupErrors([&] { return belongsToOtherComputer(disk->point); }))
        return std::nullopt;
    return concat("The backups in ", disk->point,
        " are another computer's. Choose another folder, or, if this computer replaces that one, take them over with "
        "\"tmutil inheritbackup ",
        destination.id, "\".");
}

void inheritBackups(const Destination& destination)
{
    requireAvailable(destination);
    withBackupErrors([&] {
        // A disk image can be available without being attached, and the claim has to be written on
        // the volume itself.
        const disks::Disk disk = disks::attach(destination.volumeUUID);
        disks::requireInPlace(disk);
        // Taken before the claim, after which the same question would no longer give this text. It
        // is compared with the last report's failure below, so that only this failure is cleared
        // and one with another cause stays.
        const std::optional<std::string> refusal = refusalOf(destination);
        claimVolume(disk.point);
        // After the claim, so that the preferences no longer call the destination foreign.
        rememberBackups(destination);
        if (std::optional<BackupReport> report = BackupReport::latest(); report && report->failure == refusal) {
            report->failure.clear();
            report->publish();
        }
    });
}

std::optional<disks::Disk> diskOf(const Destination& destination)
{
    // The registry lives only as long as this call, so the disk is returned as a copy.
    const disks::DiskRegistry registry = disks::DiskRegistry::read();
    const disks::Disk* disk = registry.find(destination.volumeUUID);
    return disk ? std::optional(*disk) : std::nullopt;
}

bool isAvailable(const Destination& destination)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    // A detached disk counts only for a network destination whose `shelf` exists; `disks::attach`
    // can then bring it back.
    return disk && (disk->isAttached() || (destination.isNetwork() && files::exists(disk->shelf)));
}

// Lets a foreign volume pass as long as it is available, which `inheritBackups` depends on.
// `refusalOf` serves here only to give a better reason than the general one.
void requireAvailable(const Destination& destination)
{
    if (!isAvailable(destination))
        throw BackupError(refusalOf(destination).value_or("The backup disk is not available."));
}

bool deleteBackupOf(const Destination& destination, const std::string& name)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    if (!disk || !disk->isAttached())
        return false;
    // The name is only compared with the backups that were found and never made into a path, so
    // nothing but a listed backup can be deleted.
    const std::vector<StoredBackup> backups = backupsOn(disk->point);
    const auto backup =
        std::find_if(backups.begin(), backups.end(), [&](const StoredBackup& one) { return one.name == name; });
    if (backup == backups.end())
        return false;
    withBackupErrors([&] { disks::requireInPlace(*disk); });
    if (!disks::deleteSnapshot(backup->snapshot))
        throw BackupError(concat("The backup of ", name, " is in use."));
    // Takes the deleted backup's date out of the preferences and updates the mounts.
    rememberBackups(destination);
    return true;
}

void rememberBackups(const Destination& destination,
    const std::function<void(BackupPreferences&, Destination&)>& alsoChange, bool waitsForDisk)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    if (!disk || !disk->isAttached())
        return;
    // Throws before anything is changed. A folder that is not in place could look like one without
    // backups, and the remembered dates would be lost.
    disks::requireInPlace(*disk);
    disks::updateBackupMounts(disk->volumeUUID);
    BackupPreferences::change(
        [&](BackupPreferences& preferences) {
            // Looked up again by id, since the caller's `destination` is a separate object and may
            // be out of date. If it has been removed meanwhile, nothing is changed and
            // `alsoChange` isn't called.
            Destination* remembered = preferences.find(destination.id);
            if (!remembered)
                return;
            readBackups(*remembered, disk->point);
            // Runs after `readBackups`, so it sees the new list and may change what was just read.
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
    // The last destination may have been removed, or there may have been none yet; then the first
    // in the list is used. `current` points into `preferences`, which has to stay unchanged until
    // the end.
    const Destination* current = preferences.find(preferences.lastDestinationID);
    if (!current)
        current = &preferences.destinations.front();
    requireAvailable(*current);
    return disks::attach(current->volumeUUID).point;
}

} // namespace platform::timemachine
