/*
 * Answers which file systems are mounted, which devices exist, which disk images are attached and
 * which snapshots a volume has. Fixed entries for the machine's own disk are joined with what the
 * registry holds, which is loaded anew when a query needs it. The mount table feeds the search for
 * the file system of a path, and the device list feeds the search by name. Snapshots come from the
 * volume's folder instead of the registry.
 */
#include "Platform/Disks/Disks.h"

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Disks/KernelMounts.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace platform::disks {
namespace {

/// The machine's own disk: disk0 with its partition disk0s2, the container disk3 in it, and there the system volume
/// (which runs from a snapshot) and the data volume.
const auto& systemMount = *new MountEntry{"com.apple.os.update-1@/dev/disk3s1s1", "/", "apfs"};
// These two entries are never destroyed, so they can still be used while the process exits.
// deepestMount recognises them by equality.
const auto& dataMount = *new MountEntry{"/dev/disk3s5", machine::dataVolume, "apfs"};

const std::vector<Device>& ownDevices()
{
    // Each parent names another device here, so a climb from disk3s1s1 passes disk3s1, disk3 and
    // disk0s2 and ends at disk0.
    static const auto& devices = *new std::vector<Device>{
        {"disk0", 0x100000300, "", ""},
        {"disk0s2", 0x100000301, "disk0", ""},
        {"disk3", 0x100000302, "disk0s2", ""},
        {"disk3s1", 0x100000303, "disk3", "5B8F1C6E-3B7D-4C55-9A3E-2F1D0A7C4E11"},
        {"disk3s1s1", 0x100000304, "disk3s1", "5B8F1C6E-3B7D-4C55-9A3E-2F1D0A7C4E12"},
        {"disk3s5", 0x100000305, "disk3", "5B8F1C6E-3B7D-4C55-9A3E-2F1D0A7C4E15"},
    };
    return devices;
}

/// With what has come and gone by now; where that can't be noted, as on a full disk, as it stands.
DiskRegistry registryOrNone()
{
    // The refreshing look comes first and the plain read is the fallback. If both throw
    // SystemError, the registry is empty and only the machine's own disk remains visible.
    for (DiskRegistry (*const look)() : {&refresh, &DiskRegistry::read}) {
        try {
            return look();
        } catch (const SystemError&) {
            continue;
        }
    }
    return {};
}

std::vector<Device> devicesOf(const Disk& disk)
{
    // With number 5 and entry ID 0x100000401 this gives disk5, disk5s1, disk6 and disk6s1 with the
    // IDs 0x100000401 to 0x100000404. The whole disk must stay first, as the device names of a
    // disk image are listed in this order.
    const std::string whole = concat("disk", disk.number);
    const std::string partition = concat(whole, "s1");
    const std::string container = concat("disk", disk.number + 1);
    return {
        {whole, disk.entryID, "", ""},
        {partition, disk.entryID + 1, whole, ""},
        {container, disk.entryID + 2, partition, ""},
        {concat(container, "s1"), disk.entryID + 3, container, disk.volumeUUID},
    };
}

/// The newest of the deepest mounts that hold `path`, the machine's own disk aside.
std::optional<MountEntry> deepestMount(const std::vector<MountEntry>& entries, const std::string& path)
{
    std::optional<MountEntry> deepest;
    for (const MountEntry& entry : entries) {
        const bool isFixed = entry == systemMount || entry == dataMount;
        // Entries come oldest first, so ">=" lets the later of two mounts at the same point win.
        // The fixed ones are left out because "/" holds every absolute path and would hide that
        // nothing else matched.
        if (!isFixed && paths::isInside(path, entry.point) && (!deepest || entry.point.size() >= deepest->point.size()))
            deepest = entry;
    }
    return deepest;
}

} // namespace

std::vector<MountEntry> mounts()
{
    std::vector<MountEntry> entries = {systemMount, dataMount};
    const DiskRegistry registry = registryOrNone();
    for (const Disk& disk : registry.disks) {
        if (disk.isAttached())
            entries.push_back({disk.volumeDevice(), disk.point, "apfs"});
    }
    std::optional<KernelMounts> kernels; // without the kernel's table the registry is believed
    for (const MadeMount& mount : registry.mounts) {
        // The kernel's table is loaded only once a mount that depends on it turns up.
        if (mount.isKernels && !kernels)
            kernels = kernelMounts();
        // A mount of the kernel's must match in both point and source, so another mount at the
        // same point doesn't keep a stale entry alive.
        if (!mount.isKernels || !kernels || kernels->count({mount.point, mount.source}))
            entries.push_back({mount.source, mount.point, mount.type});
    }
    return entries;
}

std::optional<MountEntry> fileSystemOf(const std::string& path)
{
    if (path == "/")
        return systemMount;
    // Paths below the data volume's fixed name are looked up under the machine root, and only
    // their existence decides; the mount table is not consulted.
    if (paths::isInside(path, machine::dataVolume))
        return files::exists(machine::path(path)) ? std::optional(dataMount) : std::nullopt;

    // A path that exists as given is taken to be a real one; otherwise it is read as a system
    // location below the machine root.
    const std::string given = files::exists(path) ? path : machine::path(path);
    const std::optional<std::string> real = paths::real(given);
    if (!real)
        return std::nullopt;
    const std::vector<MountEntry> entries = mounts();
    std::optional<MountEntry> holder;
    // Backups of attached volumes are reached through a link, and mounted at the path as given.
    if (paths::isInside(given, machine::path(machine::mountedBackups)))
        holder = deepestMount(entries, given);
    // The resolved path is tried second, since resolving would already have followed the link and
    // lost the mount at the given path.
    if (!holder)
        holder = deepestMount(entries, *real);
    if (holder)
        return holder;
    // No registered mount holds the path, so it belongs to one of the two fixed volumes.
    return paths::isInside(*real, machine::dataVolumeFolder()) ? dataMount : systemMount;
}

std::vector<Device> devices() { return devices(registryOrNone()); }

std::vector<Device> devices(const DiskRegistry& registry)
{
    std::vector<Device> all = ownDevices();
    for (const Disk& disk : registry.disks) {
        if (disk.isAttached()) {
            const std::vector<Device> own = devicesOf(disk);
            all.insert(all.end(), own.begin(), own.end());
        }
    }
    return all;
}

std::optional<Device> device(const std::string& name)
{
    const std::vector<Device> all = devices();
    const auto found = std::find_if(all.begin(), all.end(), [&](const Device& device) { return device.name == name; });
    return found == all.end() ? std::nullopt : std::optional(*found);
}

std::vector<AttachedDiskImage> diskImages()
{
    std::vector<AttachedDiskImage> images;
    for (const Disk& disk : registryOrNone().disks) {
        if (!disk.isAttached() || disk.image.empty())
            continue;
        AttachedDiskImage image{disk.image, {}};
        for (const Device& device : devicesOf(disk))
            image.devices.push_back(device.name);
        images.push_back(std::move(image));
    }
    return images;
}

std::vector<Snapshot> snapshots(const std::string& point)
{
    const std::string folder = snapshotFolder(point);
    std::vector<Snapshot> found;
    // A volume without the folder simply has no snapshots yet, which is no error.
    if (!files::exists(folder))
        return found;
    for (const std::string& name : files::contents(folder)) {
        const std::string tree = paths::append(folder, name);
        const std::optional<FileInfo> info = files::info(tree);
        // The endings pass over the other items in that folder, such as ".empty" or a name ending
        // in ".deleting". An item that vanished since the listing has no info and is skipped. The
        // creation time is the folder's modification time in seconds, so 1500000000 nanoseconds
        // become 1.5.
        if (info && info->kind == FileInfo::Kind::folder && (name.ends_with(".local") || name.ends_with(".backup")))
            found.push_back({snapshotPrefix + name, {static_cast<double>(info->modifiedNanoseconds) / 1e9}, tree});
    }
    std::sort(found.begin(), found.end(), [](const Snapshot& a, const Snapshot& b) { return a.created < b.created; });
    return found;
}

} // namespace platform::disks
