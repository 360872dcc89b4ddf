#pragma once

#include "Platform/Disks/DiskRegistry.h"

#include <stdexcept>
#include <string>
#include <string_view>

/// Attaches and detaches disks; a detached disk's files are really gone from its mount point. Failures throw
/// `SystemError` or `DiskError`.
namespace platform::disks {

class DiskError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// A mark that holds something else than a UUID.
class DamagedMark : public DiskError {
public:
    using DiskError::DiskError;
};

/// Makes a new empty disk, detached, whose volume will be at "/Volumes/NAME" ("NAME 1", … where that is taken). With
/// `image` it is a disk image at that path, whose folder must exist.
Disk makeDisk(const std::string& name, const std::string& image = "");

/// Registers an existing folder as a volume, which counts as attached as long as the folder is there. A new volume gets
/// a name that no other has.
Disk adoptFolder(const std::string& folder);

/// Gives the disk devices, a new registry entry and its mount point. An attached disk stays as it is.
Disk attach(const std::string& volumeUUID);

/// Takes the disk away at once, whatever uses it: its files are gone from the mount point.
void detach(const std::string& volumeUUID);

/// Detaches and forgets the disk; the files of a disk from `makeDisk` are deleted, those of an adopted folder stay.
void destroy(const std::string& volumeUUID);

/// Throws unless the volume at the disk's mount point is the disk's own: another one may have been mounted there since.
/// To be called right before something on the volume is deleted or its owner changes.
void requireInPlace(const Disk& disk);

/// An attached volume's backups count as mounted. Call this after adding or deleting one, to update the mount table.
void updateBackupMounts(const std::string& volumeUUID);

/// Whether the volume's files are at its mount point now. A server that doesn't answer is waited for `patience`
/// seconds.
bool isThere(const Disk& disk, double patience = 10);

/// Attaches or detaches each disk according to whether its files are present, and returns the registry. Adopted folders
/// come and go without notice, and a crash can separate moving a disk's files from updating the registry.
DiskRegistry refresh();

/// Whether the text has the form of a UUID.
bool isUUID(std::string_view text);

/// A mark is a file in a volume's snapshot folder that holds a UUID. Returns "" if there is none. Other contents are a
/// `DamagedMark`, and anything but a file is a `DiskError`, so the result is safe to use in a path.
std::string readMark(const std::string& volume, const char* name);
void writeMark(const std::string& volume, const char* name, const std::string& uuid);

/// A snapshot's name is this prefix followed by the name of its folder.
inline constexpr const char* snapshotPrefix = "com.apple.TimeMachine.";

/// The folder with the snapshots of the volume mounted at `point` (see `DiskRegistry`). Throws `SystemError` (ENOENT)
/// where no volume is mounted.
std::string snapshotFolder(const std::string& point);

} // namespace platform::disks
