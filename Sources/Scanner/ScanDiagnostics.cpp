/*
 * Collects the state of the backup disk, the mounts and the scanner into one value. `gather` hands
 * the work to a shared worker and waits only for the time limit; `collect` does the work itself.
 * The lookup, Time Machine's status and the other volumes are all judged by a single reading of
 * the mount table, so that they don't contradict each other.
 */
#include "Sources/Scanner/ScanDiagnostics.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/NameOrder.h"
#include "Platform/Language/Settings.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Base/BoundedWork.h"
#include "Sources/Versions/VersionCache.h"

#include <algorithm>
#include <exception>

namespace corvane {

using platform::concat;

namespace {

constexpr double statusTimeout = 2; // seconds

// Turns each way of failing into a kind of its own, so that a failing `tmutil` costs only this
// part of the diagnostics. Handlers are tried in order, hence the general one comes last.
ScanDiagnostics::StatusMountPoint readStatus(const std::vector<MountTable::Entry>& mounts)
{
    using Kind = ScanDiagnostics::StatusMountPoint::Kind;
    try {
        const TMStatus status = TMUtil::status(statusTimeout);
        if (!status.destinationMountPoint)
            return {.kind = Kind::none};
        return {.kind = Kind::reported, .volume = VolumeProbe::lookUp(*status.destinationMountPoint, mounts)};
    } catch (const TMUtil::Failure& failure) {
        return {.kind = Kind::failed, .exitCode = failure.exitCode};
    } catch (const TMUtil::TimedOut&) {
        return {.kind = Kind::timedOut};
    } catch (const std::exception&) {
        return {.kind = Kind::unreadable};
    }
}

} // namespace

ScanDiagnostics ScanDiagnostics::gather(const std::optional<BackupScannerStatus>& scan, double timeLimit)
{
    // Never destroyed: a gathering that hangs may outlive everything else.
    static auto& worker = *new BoundedWork<std::optional<BackupScannerStatus>, ScanDiagnostics>(
        platform::Settings::shared().bundleIdentifier + ".diagnostics", collect);
    if (std::optional<ScanDiagnostics> gathered = worker.run(scan, timeLimit))
        return std::move(*gathered);
    // The time limit ran out. The scanner's status came from the caller and is still worth
    // reporting, and its ages need `now`.
    ScanDiagnostics late;
    late.scan = scan;
    late.timedOut = true;
    late.now = platform::Time::now();
    return late;
}

ScanDiagnostics ScanDiagnostics::collect(const std::optional<BackupScannerStatus>& scan)
{
    ScanDiagnostics result;
    result.now = platform::Time::now();
    result.scan = scan;

    BackupDiskLookup lookup;
    lookup.at = result.now;
    lookup.ownDevices = LiveSnapshotMounter::ownDisks();
    const std::vector<MountTable::Entry> mounts = MountTable::current();
    lookup.info = BackupDiskLookup::readDestinationInfo(mounts);
    // Keeps the devices whose node exists at this moment; a mount can still be listed when its
    // node is gone.
    for (const std::string& device : lookup.info.mountedSources()) {
        if (platform::files::exists(platform::machine::path(device)))
            lookup.presentNodes.insert(device);
    }
    // With the slash, a sibling folder whose name merely starts the same isn't taken for this one.
    const std::string ownMounts = VersionCache::defaultParent() + "/";
    for (const MountTable::Entry& entry : mounts) {
        const std::optional<MountedSnapshot> mounted = MountedSnapshot::parse(entry.from, entry.on);
        if (!mounted || !mounted->snapshot.ends_with(".backup") || mounted->mountPoint.starts_with(ownMounts))
            continue;
        ++lookup.backupMounts;
        // Adds 1 or 0, so this count never exceeds `backupMounts`.
        lookup.backupMountsOnOwnDevices += lookup.ownDevices.contains(mounted->device);
    }

    result.status = readStatus(mounts);
    result.otherVolumes = otherDiskVolumes(mounts, lookup.ownDevices);
    // Moved last, since the line above still reads its `ownDevices`.
    result.lookup = std::move(lookup);
    return result;
}

std::vector<ScanDiagnostics::DiskVolume> ScanDiagnostics::otherDiskVolumes(
    const std::vector<MountTable::Entry>& entries, const std::set<std::string>& ownDevices)
{
    std::set<std::string> seen;
    // Own devices are compared by whole disk, so another partition of an own disk is left out as
    // well.
    std::set<std::string> ownDisks;
    for (const std::string& device : ownDevices) {
        if (const std::optional<std::string> disk = wholeDiskName(device))
            ownDisks.insert(*disk);
    }
    const std::string folder = normalizedMountPath(platform::machine::path(platform::machine::volumes)) + "/";
    // Accepts direct, visible children of the volumes folder. If that is "/Volumes/", then
    // "/Volumes/Photos" passes, while "/Volumes/.hidden" fails at the dot and
    // "/Volumes/Photos/sub" at the second slash. The length test rejects the folder itself.
    const auto isUsersVolume = [&](const std::string& mountPoint) {
        const std::string path = normalizedMountPath(mountPoint);
        return path.starts_with(folder) && path.size() > folder.size() && path[folder.size()] != '.' &&
               path.find('/', folder.size()) == std::string::npos;
    };

    std::vector<DiskVolume> volumes;
    for (const MountTable::Entry& entry : entries) {
        const bool isDisk = entry.from.starts_with("/dev/disk") && entry.from.find('@') == std::string::npos;
        const std::optional<std::string> disk = isDisk ? wholeDiskName(entry.from) : std::nullopt;
        // The insertion stands last: a device mounted first at a hidden place and then at a
        // visible one is still listed, and one with two visible mounts is listed once.
        if (disk && !ownDisks.contains(*disk) && isUsersVolume(entry.on) && seen.insert(entry.from).second)
            volumes.push_back({entry.from, entry.type});
    }
    platform::NameOrder().sort(volumes, [](const DiskVolume& volume) { return volume.device; });
    return volumes;
}

} // namespace corvane
