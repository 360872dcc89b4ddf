#pragma once

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Machine/BackupError.h"
#include "Platform/Machine/BackupPreferences.h"

#include <functional>
#include <optional>
#include <string>

namespace platform::timemachine {

/// Adds a destination: a folder or, on a practice machine, "smb://HOST/SHARE" for a share that `shareFolder` stands for
/// and that gets a disk image for the backups. A place that is a destination already is returned as it is. A place that
/// can't hold backups is refused with a `BackupError` that says why.
Destination addDestination(const std::string& place);

/// Forgets the destination; its backups stay where they are. False if there is no such destination.
bool removeDestination(const std::string& id);

/// Why this computer may not back up to the destination, for people: its backups are another computer's, its folder may
/// not be read, or its disk is unknown, since the list of disks was damaged. Nothing if it may, or if the disk isn't
/// attached.
std::optional<std::string> refusalOf(const Destination& destination);

/// Makes the destination's backups this computer's, to continue and thin them: the step after replacing a computer or
/// losing a home folder. Throws `BackupError`.
void inheritBackups(const Destination& destination);

/// The disk that holds a destination's backups; nothing if the registry doesn't know it.
std::optional<disks::Disk> diskOf(const Destination& destination);

/// Whether the destination's disk is attached, or is a disk image that can be attached.
bool isAvailable(const Destination& destination);

/// Throws a `BackupError` that says why, if it isn't.
void requireAvailable(const Destination& destination);

/// Deletes the backup of that name from the destination's attached disk; false if there is none. Throws `BackupError`
/// if the backup is in use.
bool deleteBackupOf(const Destination& destination, const std::string& name);

/// Updates the preferences and the mount table from the backups on the destination's attached disk, which is the truth
/// after a crash. `alsoChange` may edit the preferences in the same write.
void rememberBackups(const Destination& destination,
    const std::function<void(BackupPreferences&, Destination&)>& alsoChange = nullptr, bool waitsForDisk = true);

/// Attaches the volume of the destination that was used last, and returns its mount point. Throws `BackupError`.
std::string attachCurrentDestination();

/// The folder in the machine root that stands for a server's share.
std::string shareFolder(const std::string& host, const std::string& share);

} // namespace platform::timemachine
