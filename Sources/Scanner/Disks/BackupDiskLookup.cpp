/*
 * Turns Time Machine's answer about its destinations into one reason why a backup disk can or
 * can't be used. The answer is read and the volumes are probed once, with errors folded into the
 * kind of the result; after that, the verdict is computed from stored values alone. So whoever
 * builds a lookup has to fill in the own devices and the present nodes before asking for a reason.
 * Each destination gets a reason, the reasons are ranked, and the highest one speaks for the whole
 * lookup in the texts and in the key for the log. The free functions at the end reduce device and
 * file system names to forms that can be shown.
 */
#include "Sources/Scanner/Disks/BackupDiskLookup.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Backups/Disks/DiskNode.h"
#include "Sources/Backups/TimeMachine/TMUtil.h"

#include <algorithm>
#include <stdexcept>

namespace corvane {

using platform::concat;
using Destination = BackupDiskLookup::Destination;
using Info = BackupDiskLookup::Info;
using Reason = BackupDiskLookup::Reason;

namespace {

constexpr double diagnosticsTimeout = 4; // seconds

std::string_view withoutFolder(std::string_view device)
{
    if (device.starts_with(DiskNode::folder))
        device.remove_prefix(DiskNode::folder.size());
    return device;
}

// The rank grows with the number of checks in reason() that a destination has passed, so the most
// advanced one decides. A network destination ranks below all others: a local one without a mount
// point (0) still wins over it (-1).
int rank(Reason::Kind kind)
{
    using Kind = Reason::Kind;
    switch (kind) {
    case Kind::found: return 7;
    case Kind::deviceNodeMissing: return 6;
    case Kind::ownDevice: return 5;
    case Kind::notADisk: return 4;
    case Kind::notAPFS: return 3;
    case Kind::notMounted: return 1;
    case Kind::networkDestination: return -1;
    // The first four of these describe the whole answer and never come from reason(); they are
    // listed so that the switch covers every kind.
    case Kind::destinationInfoFailed:
    case Kind::destinationInfoTimedOut:
    case Kind::destinationInfoUnreadable:
    case Kind::noDestinations:
    case Kind::noMountPoint: break;
    }
    return 0;
}

// A missing kind and a kind that is neither network nor local stay apart as unknown and other.
// Both are probed like local ones; only network keeps a destination from it.
Destination::Kind kindOf(const TMDestinationInfo& info)
{
    if (!info.kind)
        return Destination::Kind::unknown;
    if (info.kind->isNetwork())
        return Destination::Kind::network;
    return info.kind->isLocal() ? Destination::Kind::local : Destination::Kind::other;
}

} // namespace

// MARK: Asking Time Machine

Info BackupDiskLookup::readDestinationInfo(const std::vector<MountTable::Entry>& entries)
{
    // The probe borrows the entries, which suffices because it is used only during this call.
    return readDestinationInfo([] { return TMUtil::destinationInfo(diagnosticsTimeout); },
        [&](const std::string& mountPoint) { return VolumeProbe::lookUp(mountPoint, entries); });
}

Info BackupDiskLookup::readDestinationInfo(const Destinations& destinations, const Probe& probe)
{
    Info info;
    // The probes run inside the try as well, so a runtime error from one of them makes the whole
    // answer unreadable. Destinations collected before an error are dropped. The general handler
    // has to stay last, as handlers are tried in order.
    try {
        for (const TMDestinationInfo& known : destinations()) {
            Destination destination{.id = known.id,
                .kind = kindOf(known),
                .hasMountPoint = known.mountPoint && !known.mountPoint->empty(),
                .volume = std::nullopt};
            if (destination.hasMountPoint && destination.kind != Destination::Kind::network)
                destination.volume = probe(*known.mountPoint);
            info.destinations.push_back(std::move(destination));
        }
        return info;
    } catch (const TMUtil::Failure& failure) {
        return {.kind = Info::Kind::failed, .destinations = {}, .exitCode = failure.exitCode};
    } catch (const TMUtil::TimedOut&) {
        return {.kind = Info::Kind::timedOut, .destinations = {}};
    } catch (const std::runtime_error&) {
        return {.kind = Info::Kind::unreadable, .destinations = {}};
    }
}

// Nothing is filtered by file system or by own devices, and a device can occur twice. The caller
// checks which of these devices exist; reason() judges them later.
std::vector<std::string> Info::mountedSources() const
{
    std::vector<std::string> devices;
    for (const Destination& destination : destinations) {
        if (destination.volume && destination.volume->hasDevice())
            devices.push_back(destination.volume->device);
    }
    return devices;
}

// MARK: Reasons

std::string Reason::text() const
{
    switch (kind) {
    case Kind::found: return "found " + detail;
    case Kind::destinationInfoFailed: return concat("tmutil destinationinfo exited ", exitCode);
    case Kind::notAPFS: return concat("the volume's file system is ", detail, ", not apfs");
    case Kind::ownDevice: return concat("the volume's device ", detail, " is one of this Mac's own");
    case Kind::deviceNodeMissing: return concat("the device node ", detail, " is missing");
    case Kind::networkDestination: return "a network destination (not looked up)";
    case Kind::destinationInfoTimedOut: return "tmutil destinationinfo timed out";
    case Kind::destinationInfoUnreadable: return "tmutil destinationinfo gave no usable answer";
    case Kind::noDestinations: return "tmutil destinationinfo lists no destination";
    case Kind::noMountPoint: return "no destination reports a mount point";
    case Kind::notMounted: return "nothing is mounted at the reported mount point";
    case Kind::notADisk: break;
    }
    return "the volume isn't mounted from a disk device";
}

// The first check that fails gives the reason, so their order matters and has to agree with
// rank(). A volume of this Mac's own, for example, is reported as ownDevice whether or not its
// node is present.
Reason BackupDiskLookup::reason(const Destination& destination) const
{
    using Kind = Reason::Kind;
    if (destination.kind == Destination::Kind::network)
        return {Kind::networkDestination};
    if (!destination.hasMountPoint || !destination.volume)
        return {Kind::noMountPoint};
    const VolumeProbe& volume = *destination.volume;
    if (!volume.isMounted)
        return {Kind::notMounted};
    if (volume.fileSystem != "apfs")
        return {Kind::notAPFS, displayedFileSystem(volume.fileSystem)};
    if (!volume.hasDevice())
        return {Kind::notADisk};
    const std::string shown = displayedDevice(volume.device);
    // The sets are searched with the device as the probe gave it; the shortened form is only for
    // the text.
    if (ownDevices.count(volume.device) > 0)
        return {Kind::ownDevice, shown};
    // With presentNodes left empty, no volume could ever count as found.
    return {presentNodes.count(volume.device) > 0 ? Kind::found : Kind::deviceNodeMissing, shown};
}

std::optional<Destination> BackupDiskLookup::decidingDestination() const
{
    // With a network destination (-1), one that isn't mounted (1) and a usable one (7), the third
    // decides.
    const auto rankOf = [&](const Destination& destination) { return rank(reason(destination).kind); };
    const auto best = std::ranges::max_element(info.destinations, std::less<>(), rankOf); // the first of equal ones
    return best == info.destinations.end() ? std::nullopt : std::optional(*best);
}

Reason BackupDiskLookup::evaluate() const
{
    using Kind = Reason::Kind;
    // Unless the answer was read, the list of destinations isn't consulted. A lookup that wasn't
    // asked gives the same reason as a network destination.
    switch (info.kind) {
    case Info::Kind::failed: return {Kind::destinationInfoFailed, "", info.exitCode};
    case Info::Kind::notAsked: return {Kind::networkDestination};
    case Info::Kind::timedOut: return {Kind::destinationInfoTimedOut};
    case Info::Kind::unreadable: return {Kind::destinationInfoUnreadable};
    case Info::Kind::read: break;
    }
    const std::optional<Destination> deciding = decidingDestination();
    return deciding ? reason(*deciding) : Reason{Kind::noDestinations};
}

// MARK: What follows from it

std::string BackupDiskLookup::summary() const
{
    std::vector<std::string> parts = {reasonText()};
    if (info.destinations.size() > 1)
        parts.push_back(concat(info.destinations.size(), " destinations"));
    if (backupMounts > 0)
        parts.push_back(
            concat(backupMounts, " .backup mounts (", backupMountsOnOwnDevices, " on this Mac's own volumes)"));
    // Minutes are cut off, not rounded: an age of 119 s is shown as 1 min.
    if (cacheAge)
        parts.push_back(concat("destinationinfo reused from ", static_cast<std::int64_t>(*cacheAge / 60), " min ago"));
    return platform::join(parts, "; ");
}

// The time and the age of the cached answer are left out, as they would make nearly every key a
// new one.
std::string BackupDiskLookup::changeKey() const
{
    // A count of -1 marks an answer that wasn't read, as opposed to one that lists nothing.
    const std::int64_t count = info.kind == Info::Kind::read ? static_cast<std::int64_t>(info.destinations.size()) : -1;
    return concat(reasonText(), "|", count, "|", backupMounts, "|", backupMountsOnOwnDevices);
}

std::vector<std::string> BackupDiskLookup::volumeDevices() const
{
    std::vector<std::string> devices;
    for (const Destination& destination : info.destinations) {
        // A found destination has a volume, so it can be dereferenced here. Two destinations on
        // one device give one entry, at the place of the first.
        if (reason(destination).kind == Reason::Kind::found &&
            std::ranges::find(devices, destination.volume->device) == devices.end())
            devices.push_back(destination.volume->device);
    }
    return devices;
}

bool BackupDiskLookup::hasMountedVolume(const std::optional<std::string>& destinationID) const
{
    // Without the test for an absent ID, nothing would equal nothing, and a destination without an
    // ID would match.
    return destinationID && std::ranges::any_of(info.destinations, [&](const Destination& destination) {
        return destination.id == destinationID && destination.kind != Destination::Kind::network &&
               destination.volume && destination.volume->isMounted;
    });
}

// MARK: Texts

std::string displayedDevice(const std::string& device)
{
    // The folder is taken off and put back, so that a name with it and a name without it lead to
    // the same node. What isn't a disk, such as a share, is only called "a device".
    const std::string node = concat(DiskNode::folder, withoutFolder(device));
    return DiskNode::isDisk(node) ? std::string(withoutFolder(node)) : "a device";
}

std::string displayedFileSystem(const std::string& type)
{
    constexpr std::size_t longest = 16;
    // "apfs" passes; a type with a capital letter, a space or 17 characters becomes "unknown".
    return type.empty() || type.size() > longest || containsNonPlainCharacter(type) ? "unknown" : type;
}

bool containsNonPlainCharacter(std::string_view text)
{
    // An empty text has no such character, which is why displayedFileSystem tests for it
    // separately.
    return text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-") != std::string_view::npos;
}

std::optional<std::string> wholeDiskName(std::string_view device)
{
    constexpr std::string_view disk = "disk";
    const std::string_view name = withoutFolder(device);
    if (!name.starts_with(disk))
        return std::nullopt;
    // The search gives npos where the digits reach the end, hence the minimum. In "disk5s2" it
    // stops at 5, which leaves "disk5"; in "disk12" the end is 6. For "disk" or "disks1" it is 4,
    // so no number follows and there is no name.
    const std::size_t end = std::min(name.find_first_not_of("0123456789", disk.size()), name.size());
    return end > disk.size() ? std::optional(std::string(name.substr(0, end))) : std::nullopt;
}

} // namespace corvane
