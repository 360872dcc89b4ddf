/*
 * Decides whether the disk behind a device may be ejected. The device is first traced up to its
 * whole disk, which is then sought among the registry's attached disks; an adopted folder or a
 * volume in use is refused. Nothing is detached here: the caller gets a copy of the disk's entry.
 */
#include "Platform/Disks/Eject.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Disks/OpenFiles.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace platform::disks {
namespace {

/// The whole disk above a device.
std::string wholeDiskOf(const std::string& name)
{
    // From disk6s1 the climb goes over disk6 and disk5s1 to disk5. An unknown name stays as it is
    // and later matches no disk.
    std::string top = name;
    for (std::optional<Device> above = device(name); above; above = device(above->parent))
        top = above->name;
    return concat(machine::devices, "/", top);
}

/// Time Machine's own view of the backups goes with the disk; everybody else's mounts keep it.
bool isMountedElsewhere(const Disk& disk)
{
    const std::vector<MountEntry> mounted = mounts();
    return std::any_of(mounted.begin(), mounted.end(), [&](const MountEntry& entry) {
        // Only a snapshot's source has "@" before the device, so the volume's own mount doesn't
        // count as a use.
        return entry.source.ends_with("@" + disk.volumeDevice()) &&
               !paths::isInside(entry.point, machine::path(machine::mountedBackups));
    });
}

} // namespace

Disk ejectableDisk(const std::string& device)
{
    const std::string whole = wholeDiskOf(paths::lastComponent(device));
    const DiskRegistry registry = DiskRegistry::read();
    const auto disk = std::find_if(registry.disks.begin(), registry.disks.end(),
        [&](const Disk& candidate) { return candidate.isAttached() && candidate.wholeDisk() == whole; });
    if (disk == registry.disks.end())
        throw DiskError(concat("There is no disk ", device, " that can be ejected."));
    // Without a shelf there is no place to move the files to on detaching.
    if (disk->shelf.empty())
        throw DiskError(concat("The folder ", disk->point, " belongs to a disk that the system itself ejects."));
    if (isMountedElsewhere(*disk) || isInUse(disk->point))
        throw DiskError(concat("The volume ", disk->volumeName, " on ", whole, " is in use."));
    return *disk;
}

} // namespace platform::disks
