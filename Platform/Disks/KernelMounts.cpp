/*
 * Reads the kernel's mount table and answers three questions from it: which mounts exist, whether
 * a folder entry leads into a foreign mount, and whether a path lies on a file system that may
 * hang. All three rest on the same parser of "mountinfo", though a foreign mount is first looked
 * for through statx, which is cheaper.
 */
#include "Platform/Disks/KernelMounts.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace platform::disks {
namespace {

/// The kernel writes blanks, line breaks and backslashes of its mount table as octal numbers.
std::string unescaped(std::string_view field)
{
    std::string text;
    for (std::size_t i = 0; i < field.size(); ++i) {
        if (field[i] == '\\' && i + 3 < field.size()) {
            // Three octal digits make one byte: "\040" gives 0 * 64 + 4 * 8 + 0 = 32, a blank.
            text += static_cast<char>((field[i + 1] - '0') * 64 + (field[i + 2] - '0') * 8 + (field[i + 3] - '0'));
            i += 3;
        } else {
            text += field[i];
        }
    }
    return text;
}

struct KernelMount {
    std::uint64_t id = 0;
    std::string device;
    std::string root; // the folder of the file system that is shown at `point`
    std::string point;
    std::string type;
    std::string source;
};

std::optional<std::vector<KernelMount>> mountTable(const std::string& process)
{
    std::string table;
    try {
        table = files::read(process + "/mountinfo");
    } catch (const SystemError&) {
        return std::nullopt;
    }
    std::vector<KernelMount> mounts;
    for (const std::string& line : split(table, '\n')) {
        const std::vector<std::string> fields = split(line, ' ');
        // The number of optional fields before the dash varies, so type and source are found from
        // the dash and not by a fixed index.
        const auto dash = std::find(fields.begin(), fields.end(), "-");
        std::uint64_t id = 0;
        // Without a dash the distance to the end is 0 and the line is skipped; more than 2 ensures
        // that type and source both exist.
        if (fields.size() > 4 && fields.end() - dash > 2 && parseNumber(fields[0], id))
            mounts.push_back({id, fields[2], unescaped(fields[3]), unescaped(fields[4]), dash[1], unescaped(dash[2])});
    }
    return mounts;
}

std::optional<struct statx> cachedStatus(int folder, const char* name)
{
    // With an empty mask FUSE also answers users who may not enter the mount.
    struct statx status;
    // The flags keep the call from following a link, triggering an automount or asking a server
    // that may be silent; what the kernel has cached is enough.
    if (::statx(folder, name, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC, 0, &status) != 0)
        return std::nullopt;
    return status;
}

/// Whether a mount shows a part of the data volume, or a folder that holds the volume, at a second place.
bool showsDataVolume(std::uint64_t mount)
{
    const std::string volume = machine::dataVolumeFolder();
    const std::optional<struct statx> status = cachedStatus(AT_FDCWD, volume.c_str());
    // An entry on the same mount as the volume is no second place.
    if (!status || status->stx_mnt_id == mount)
        return false;
    const std::vector<KernelMount> table = mountTable("/proc/self").value_or(std::vector<KernelMount>());
    const auto shown = std::ranges::find(table, mount, &KernelMount::id);
    const auto own = std::ranges::find(table, status->stx_mnt_id, &KernelMount::id);
    // Mounts of different devices can't show the same files, so only those of the volume's own
    // file system are compared further.
    if (shown == table.end() || own == table.end() || shown->device != own->device)
        return false;
    // Turns a visible path into one within the file system. If the holding mount shows "/data" at
    // "/mnt", "/mnt/a" becomes "/data/a". The path must lie below that mount's point.
    const auto placeOf = [&](const std::string& path) {
        return paths::append(own->root, path.substr(own->point.size()));
    };
    // A folder is bound to itself to make it read-only, for one.
    if (paths::isInside(shown->point, volume) && shown->root == placeOf(shown->point))
        return false;
    // For a volume at "/data/volume" in the file system, the first test catches a mount of
    // "/data/volume/Users" and the second one of "/data".
    return paths::isInside(shown->root, placeOf(volume)) || paths::isInside(placeOf(volume), shown->root);
}

} // namespace

bool isForeignMount(int folder, const char* name, std::uint64_t device)
{
    const std::optional<struct statx> status = cachedStatus(folder, name);
    // Another device or an automount point is foreign at once. The table is read only for the root
    // of a mount on the same device, where a bind mount could lead a walk back into the data
    // volume. An entry without a status is not foreign.
    return status && (makedev(status->stx_dev_major, status->stx_dev_minor) != device ||
                         status->stx_attributes & STATX_ATTR_AUTOMOUNT ||
                         (status->stx_attributes & STATX_ATTR_MOUNT_ROOT && showsDataVolume(status->stx_mnt_id)));
}

std::optional<KernelMounts> kernelMounts(const std::string& process)
{
    const std::optional<std::vector<KernelMount>> table = mountTable(process);
    if (!table)
        return std::nullopt;
    KernelMounts mounts;
    // Both texts are already unescaped, so they compare directly with the registry's point and
    // source.
    for (const KernelMount& mount : *table)
        mounts.emplace(mount.point, mount.source);
    return mounts;
}

bool mayStopAnswering(const std::string& path)
{
    static constexpr std::string_view servers[] = {"9p", "afs", "autofs", "ceph", "cifs", "nfs", "smb"};
    const KernelMount* holder = nullptr;
    const std::vector<KernelMount> table = mountTable("/proc/self").value_or(std::vector<KernelMount>());
    for (const KernelMount& mount : table) {
        // Later lines win a tie, as a mount made over another at the same point hides it.
        if (paths::isInside(path, mount.point) && (!holder || mount.point.size() >= holder->point.size()))
            holder = &mount;
    }
    // An unreadable table also ends here, and the path then counts as one that answers.
    if (!holder)
        return false;
    const std::string& type = holder->type;
    // Prefixes cover variants such as "nfs4" or "smb3". Among the FUSE types "fuseblk" is
    // excepted, since it works on a block device.
    return (type.starts_with("fuse") && type != "fuseblk") ||
           std::ranges::any_of(servers, [&](std::string_view server) { return type.starts_with(server); });
}

} // namespace platform::disks
