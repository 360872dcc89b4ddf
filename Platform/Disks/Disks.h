#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// Queries of the machine's mount table, disk registry and snapshot lists. Only `snapshots` throws; for the others,
/// whatever can't be read counts as absent. They read nothing from a disk but its volume mark.
namespace platform::disks {

struct DiskRegistry;

/// One mounted file system.
struct MountEntry {
    std::string source; // "/dev/disk5s1", "SNAPSHOT@/dev/disk5s1", "//user@server/share"
    std::string point;  // where it really is; "/" and the data volume by their fixed names
    std::string type;   // "apfs" for all disks, "smbfs" for shares

    friend bool operator==(const MountEntry&, const MountEntry&) = default;
};

/// The mount table, newest mount last.
std::vector<MountEntry> mounts();

/// The file system that holds `path` (a system location or a real path); nothing where there is no such item.
std::optional<MountEntry> fileSystemOf(const std::string& path);

/// One device as the registry has it. A disk has four: the whole disk, its partition, the container in that partition
/// (a whole disk again) and the volume.
struct Device {
    std::string name;       // "disk5s1", without "/dev/"
    std::uint64_t entryID;  // new at every attachment, even under the same name
    std::string parent;     // the device above; empty for a whole disk that has none
    std::string volumeUUID; // empty unless it is a volume
};

std::vector<Device> devices();
std::vector<Device> devices(const DiskRegistry& registry);
std::optional<Device> device(const std::string& name);

/// A disk image that is attached.
struct AttachedDiskImage {
    std::string path;                 // "/…/NAME.sparsebundle"
    std::vector<std::string> devices; // names, the whole disk first
};
std::vector<AttachedDiskImage> diskImages();

/// A snapshot of a volume.
struct Snapshot {
    std::string name; // "com.apple.TimeMachine.2024-03-05-141502.local"
    Time created;
    std::string tree; // the folder that holds it
};

/// The snapshots of the volume mounted at `point`, oldest first. Throws `SystemError` where the volume is not there.
std::vector<Snapshot> snapshots(const std::string& point);

} // namespace platform::disks
