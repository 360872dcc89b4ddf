#pragma once

#include "Platform/Disks/DiskRegistry.h"

#include <stdexcept>
#include <string>

/// Attaching and detaching, with files that really come and go. What fails throws `SystemError` or `DiskError`.
namespace platform::disks {

class DiskError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// Makes a new empty disk, detached, whose volume will be at "/Volumes/NAME" ("NAME 1", … where that is taken). With
/// `image` it is a disk image at that path, whose folder must exist.
Disk makeDisk(const std::string& name, const std::string& image = "");

/// A folder of the user's own serves as a volume, attached as long as the folder is there.
Disk adoptFolder(const std::string& folder);

/// Gives the disk devices, a new registry entry and its mount point. An attached disk stays as it is.
Disk attach(const std::string& volumeUUID);

/// Takes the disk away at once, whatever uses it: its files are gone from the mount point.
void detach(const std::string& volumeUUID);

/// Detaches and forgets the disk; a practice disk's files are deleted.
void destroy(const std::string& volumeUUID);

/// Backups that lie on an attached volume are mounted as long as it is: the mount table learns which ones there are
/// now.
void updateBackupMounts(const std::string& volumeUUID);

/// Adopted folders come and go without asking, and a crash may have come between a disk's files and the registry: gives
/// disks devices or takes these away, as their files are there now. Answers the registry with all that.
DiskRegistry refresh();

/// What the names of Time Machine's snapshots begin with; the folders that hold them go without it.
inline constexpr const char* snapshotPrefix = "com.apple.TimeMachine.";

/// The folder with the snapshots of the volume mounted at `point` (see `DiskRegistry`). Throws `SystemError` (ENOENT)
/// where no volume is mounted.
std::string snapshotFolder(const std::string& point);

} // namespace platform::disks
