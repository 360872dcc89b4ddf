#pragma once

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Machine/BackupPreferences.h"

#include <functional>
#include <optional>
#include <string>

namespace platform::timemachine {

/// Backups go to `place` as well: a folder, or a server's share as "smb://HOST/SHARE", which gets a disk image for
/// them. A place that is a destination already stays one. Throws `BackupError`, `SystemError` or `DiskError`.
Destination addDestination(const std::string& place);

/// Forgets the destination; its backups stay where they are. False where there is none.
bool removeDestination(const std::string& id);

/// The disk that holds a destination's backups; nothing where it is unknown to the machine.
std::optional<disks::Disk> diskOf(const Destination& destination);

/// Deletes the destination's backup of that name and forgets its date; false where the destination, which must be
/// attached, has none.
bool deleteBackupOf(const Destination& destination, const std::string& name);

/// The preferences repeat what a destination's attached disk holds, so that a backup that a crash kept from them is not
/// lost. `alsoChange` may change more at once.
void rememberBackups(const Destination& destination,
    const std::function<void(BackupPreferences&, Destination&)>& alsoChange = nullptr, bool waitsForDisk = true);

/// Brings up the current destination's volume, the one last used, and says where it is. Throws `BackupError`.
std::string attachCurrentDestination();

/// The folder on the machine that stands for what a server offers.
std::string shareFolder(const std::string& host, const std::string& share);

} // namespace platform::timemachine
