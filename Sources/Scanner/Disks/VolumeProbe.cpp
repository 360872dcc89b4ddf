/*
 * Finds what is mounted at a path by comparing normalised paths on both sides, then derives the
 * source and device from the entry that lies on top.
 */
#include "Sources/Scanner/Disks/VolumeProbe.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Sources/Backups/Ports/SnapshotMounting.h"

#include <algorithm>
#include <string_view>

namespace corvane {

std::string normalizedMountPath(std::string path)
{
    // Stops at one character, so that "/" stays as it is.
    while (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    const std::string_view dataVolume = platform::machine::dataVolume;
    // The slash must follow the prefix: if the data volume is "/D", "/D/Volumes/X" becomes
    // "/Volumes/X", while "/Data/X" and "/D" itself stay whole.
    if (path.starts_with(dataVolume) && path.size() > dataVolume.size() && path[dataVolume.size()] == '/')
        path.erase(0, dataVolume.size());
    return path;
}

VolumeProbe VolumeProbe::lookUp(const std::string& mountPoint, const std::vector<MountTable::Entry>& entries)
{
    const std::string wanted = normalizedMountPath(mountPoint);
    const auto found = std::find_if(entries.rbegin(), entries.rend(), // the last mount lies on top
        [&](const MountTable::Entry& entry) { return normalizedMountPath(entry.on) == wanted; });
    if (found == entries.rend())
        return {};
    VolumeProbe probe{.isMounted = true, .fileSystem = found->type, .source = Source::other, .device = ""};
    // What is neither a snapshot nor a disk keeps an empty device, and `hasDevice` is false for
    // it.
    if (const std::optional<MountedSnapshot> snapshot = MountedSnapshot::parse(found->from, found->on)) {
        probe.source = Source::snapshot;
        probe.device = snapshot->device;
    } else if (found->from.starts_with("/dev/disk")) {
        probe.source = Source::disk;
        probe.device = found->from;
    }
    return probe;
}

} // namespace corvane
