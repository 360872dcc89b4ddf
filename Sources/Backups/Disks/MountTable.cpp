/*
 * Reads the mount table and finds in it the APFS volume that has one of the given UUIDs.
 * `apfsVolume` gets its entries and its way to ask for a UUID from the caller, so it touches no
 * disk itself; `volumeUUID` has the form of such a function.
 */
#include "Sources/Backups/Disks/MountTable.h"

#include "Platform/Disks/Disks.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace corvane {

namespace disks = platform::disks;

namespace {

constexpr std::string_view deviceFolder = "/dev/";

// A source with "@" names a snapshot, not the volume itself.
bool isDiskVolume(const MountTable::Entry& entry)
{
    return entry.type == "apfs" && entry.from.starts_with("/dev/disk") && entry.from.find('@') == std::string::npos;
}

} // namespace

std::vector<MountTable::Entry> MountTable::current()
{
    std::vector<Entry> entries;
    for (disks::MountEntry& mount : disks::mounts())
        entries.push_back({std::move(mount.source), std::move(mount.point), std::move(mount.type)});
    return entries;
}

std::optional<MountTable::Volume> MountTable::apfsVolume(
    const std::vector<std::string>& uuids, const std::vector<Entry>& entries, const UUIDOfDisk& uuidOfDisk)
{
    // With nothing to look for, no disk is asked.
    if (uuids.empty())
        return std::nullopt;
    for (const Entry& entry : entries) {
        if (!isDiskVolume(entry))
            continue;
        // "/dev/disk4s2" is asked for as "disk4s2". A disk without a UUID is passed over.
        const std::optional<std::string> found = uuidOfDisk(entry.from.substr(deviceFolder.size()));
        if (!found)
            continue;
        // UUIDs are compared regardless of case, but the result has the caller's spelling.
        const std::string wanted = platform::lowercased(*found);
        const auto match = std::find_if(
            uuids.begin(), uuids.end(), [&](const std::string& uuid) { return platform::lowercased(uuid) == wanted; });
        if (match != uuids.end())
            return Volume{entry.on, *match};
    }
    return std::nullopt;
}

std::optional<std::string> volumeUUID(const std::string& bsdName)
{
    const std::optional<disks::Device> device = disks::device(bsdName);
    return device && !device->volumeUUID.empty() ? std::optional(device->volumeUUID) : std::nullopt;
}

} // namespace corvane
