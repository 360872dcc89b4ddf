/*
 * Makes a listed backup readable: it finds or mounts the snapshot, checks that it is the right one
 * and opens its volume folder as a tree. A backup that is already mounted is used as it is;
 * otherwise the devices are tried in turn, first those of user sessions, then those with Time
 * Machine's mounts, and a search for the disk only if there are neither. Mounts are told apart by
 * path: what lies in the scanner's mount folder is its own, and only that is unmounted here.
 * Opening, releasing, rechecking and cleaning up share one lock, which the private helpers expect
 * to be held already. The callbacks handed out hold weak references, so the object has to be owned
 * by a shared pointer.
 */
#include "Sources/Scanner/Disks/LiveScanMounter.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Settings.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Base/ExistingAncestor.h"
#include "Sources/Base/LogDate.h"
#include "Sources/Scan/LiveBackupTree.h"

#include <algorithm>
#include <cstdlib>
#include <unistd.h>
#include <utility>

namespace corvane {

using platform::concat;
namespace paths = platform::paths;
using Kind = ScanMountError::Kind;

namespace {

constexpr double goodInfoInterval = 1800; // seconds
// Dates that differ by 2 s are still taken for the same backup, by 3 s no longer.
constexpr std::int64_t keyTolerance = 2;  // seconds between two readings of one backup's date

bool isBackup(const MountedSnapshot& mount) { return mount.snapshot.ends_with(".backup"); }

/// Only ever an empty folder: what is mounted there is not ours to delete.
void removeMountPoint(const std::string& mountPoint) { ::rmdir(mountPoint.c_str()); }

} // namespace

// The mount folder is resolved because the system lists mounts by their real paths; compared with
// a path through a symbolic link, an own mount would pass for a foreign one.
LiveScanMounter::LiveScanMounter(Services services, const Limits& limits)
    : services_(std::move(services)),
      limits_(limits),
      mountFolder_(resolvingExistingAncestor(services_.cache->mountRoot())),
      queue_(platform::Settings::shared().bundleIdentifier + ".backfill.mounts", platform::Quality::utility)
{}

// MARK: What is mounted

bool LiveScanMounter::isInMountFolder(const std::string& mountPoint) const
{
    // The folder itself doesn't count, only what lies in it, so it can't be taken for a mount to
    // clean up.
    return mountPoint != mountFolder_ && paths::isInside(mountPoint, mountFolder_);
}

bool LiveScanMounter::isTimeMachines(const MountedSnapshot& mount) const
{
    // Name and place decide: a backup that some other program has mounted outside the folder
    // counts as well.
    return isBackup(mount) && !isInMountFolder(mount.mountPoint);
}

bool LiveScanMounter::isMounted(const std::string& mountPoint) const
{
    const std::vector<MountedSnapshot> mounts = services_.mounter->mountedSnapshots();
    return std::ranges::find(mounts, mountPoint, &MountedSnapshot::mountPoint) != mounts.end();
}

bool LiveScanMounter::timeMachineMountsBackups()
{
    // Backups on this Mac's own volumes say nothing about a backup disk and are left out.
    const std::set<std::string> own = services_.ownDevices();
    return std::ranges::any_of(services_.mounter->mountedSnapshots(),
        [&](const MountedSnapshot& mount) { return isTimeMachines(mount) && own.count(mount.device) == 0; });
}

bool LiveScanMounter::scannerMounts(const std::string& device)
{
    return std::ranges::any_of(services_.mounter->mountedSnapshots(),
        [&](const MountedSnapshot& mount) { return mount.device == device && isInMountFolder(mount.mountPoint); });
}

// The mounts are read anew at each call of the result. Once the mounter is gone, the answer is no.
LiveScanMounter::StillWanted LiveScanMounter::whileTimeMachineMounts(const std::string& device)
{
    return [weak = weak_from_this(), device] {
        const std::shared_ptr<LiveScanMounter> self = weak.lock();
        return self && std::ranges::any_of(self->services_.mounter->mountedSnapshots(),
                           [&](const auto& mount) { return mount.device == device && self->isTimeMachines(mount); });
    };
}

LiveScanMounter::StillWanted LiveScanMounter::whileConnected(const std::string& device) const
{
    // Captures the function and not the mounter, so the result works without it.
    return [sessionDevices = services_.sessionDevices, device] {
        const std::vector<std::string> devices = sessionDevices();
        return std::ranges::find(devices, device) != devices.end();
    };
}

std::vector<std::string> LiveScanMounter::connectedDevices() const
{
    const std::set<std::string> own = services_.ownDevices();
    std::vector<std::string> devices = services_.sessionDevices();
    // A session may still name a disk that has been pulled out; such devices would only cost a
    // failed mount.
    std::erase_if(
        devices, [&](const std::string& device) { return own.count(device) > 0 || !services_.deviceExists(device); });
    return devices;
}

// MARK: Opening

OpenedBackup LiveScanMounter::open(const ScanBackupRef& backup)
{
    // The lock is held throughout, mounting included, so a release or a recheck waits until the
    // backup is open.
    const std::lock_guard guard(lock_);
    const std::string snapshot = concat("com.apple.TimeMachine.", backup.name, ".backup");
    const std::vector<std::string> connected = connectedDevices();
    std::optional<MountedBackup> mounted = findMounted(snapshot, connected);
    if (!mounted) {
        // A device that lacks the snapshot leads on to the next; any other failure to mount throws
        // and ends the search.
        for (const Candidate& candidate : candidates(connected)) {
            mounted = mount(snapshot, candidate, connected);
            if (mounted)
                break;
        }
    }
    // There were devices, but none holds the backup. Where there is no device at all, candidates()
    // has already thrown notAttached.
    if (!mounted)
        throw ScanMountError(Kind::noSuchBackup);
    OpenedBackup opened = use(backup, *mounted);
    // The disk is evidently there, so the last failed search no longer explains anything.
    notAttached_.reset();
    return opened;
}

std::optional<LiveScanMounter::MountedBackup> LiveScanMounter::findMounted(
    const std::string& snapshot, const std::vector<std::string>& connected)
{
    const std::optional<MountedSnapshot> found = services_.mounter->mountedBackup(snapshot, services_.ownDevices());
    if (!found)
        return std::nullopt;
    // A mount of somebody else's is never unmounted from here, and it is wanted without a
    // condition.
    if (!isInMountFolder(found->mountPoint))
        return MountedBackup{*found, false, [] { return true; }};
    // Were the entry left, the pending recheck would unmount the backup under its reader.
    lateMounts_.erase(found->mountPoint); // it is used from now on
    const bool isConnected = std::ranges::find(connected, found->device) != connected.end();
    return MountedBackup{
        *found, true, isConnected ? whileConnected(found->device) : whileTimeMachineMounts(found->device)};
}

/// The devices on which backups may be. Throws where there is none.
std::vector<LiveScanMounter::Candidate> LiveScanMounter::candidates(const std::vector<std::string>& connected)
{
    std::vector<Candidate> found;
    // The connected devices come first, so a device that Time Machine also uses keeps the
    // condition of the session and is listed once.
    for (const std::string& device : connected)
        found.push_back({device, whileConnected(device)});

    const std::set<std::string> own = services_.ownDevices();
    std::int64_t backupMounts = 0;
    std::int64_t onOwnDevices = 0;
    for (const MountedSnapshot& mount : services_.mounter->mountedSnapshots()) {
        if (!isTimeMachines(mount))
            continue;
        ++backupMounts;
        // Mounts on own devices are counted for the lookup's texts but never become candidates.
        if (own.count(mount.device) > 0)
            ++onOwnDevices;
        else if (std::ranges::find(found, mount.device, &Candidate::device) == found.end())
            found.push_back({mount.device, whileTimeMachineMounts(mount.device)});
    }
    // Asking Time Machine can take seconds, so it is done only when the mounts and the sessions
    // have given no device.
    if (!found.empty())
        return found;

    BackupDiskLookup lookup = lookUp();
    lookup.backupMounts = backupMounts;
    lookup.backupMountsOnOwnDevices = onOwnDevices;
    for (std::string& device : lookup.volumeDevices())
        found.push_back({std::move(device), [] { return true; }});
    if (found.empty()) {
        // Kept so that lastNotAttached can tell why no disk was found, with the counts of mounts
        // from above.
        notAttached_ = std::move(lookup);
        throw ScanMountError(Kind::notAttached);
    }
    return found;
}

std::optional<LiveScanMounter::MountedBackup> LiveScanMounter::mount(
    const std::string& snapshot, const Candidate& candidate, const std::vector<std::string>& connected)
{
    const std::optional<std::string> name = services_.mounter->nameOnDisk(snapshot, candidate.device);
    if (!name)
        return std::nullopt;
    // Resolved in the same way as the mount folder; otherwise isInMountFolder and isMounted could
    // miss the new mount.
    const std::string mountPoint = resolvingExistingAncestor(services_.cache->newMountPoint());
    try {
        services_.mounter->mount(*name, candidate.device, mountPoint, limits_.mount);
        return MountedBackup{{*name, candidate.device, mountPoint}, true, candidate.stillWanted};
    } catch (const SnapshotMountError& error) {
        switch (error.kind()) {
        // The snapshot was there a moment ago but is gone now, so the search goes on with the next
        // device.
        case SnapshotMountError::Kind::noSuchSnapshot: removeMountPoint(mountPoint); return std::nullopt;
        case SnapshotMountError::Kind::busy:
            removeMountPoint(mountPoint);
            // The own folder is removed first; then the mount that got in the way is used, if it
            // can be found.
            if (std::optional<MountedBackup> other = findMounted(snapshot, connected))
                return other; // somebody else was faster
            throw ScanMountError(Kind::failed, "snapshot busy");
        case SnapshotMountError::Kind::timedOut:
            // A mount that has timed out may still appear later, so its folder can't just be
            // forgotten.
            leaveLateMount(mountPoint);
            throw ScanMountError(Kind::failed, "mounting timed out");
        default: break;
        }
        // The failure may have left something mounted; unmount() handles both cases and removes
        // the folder.
        unmount(mountPoint);
        throw ScanMountError(Kind::failed, error.what());
    } catch (const std::runtime_error& error) {
        // The errors thrown in the handler above don't arrive here, as the handlers of one try
        // don't catch for each other.
        unmount(mountPoint);
        throw ScanMountError(Kind::failed, error.what());
    }
}

OpenedBackup LiveScanMounter::use(const ScanBackupRef& backup, const MountedBackup& mounted)
{
    const std::string& mountPoint = mounted.snapshot.mountPoint;
    // Gives the error back for the caller to throw, after undoing the mount if it is the scanner's
    // own. Nothing may be left behind, because no release exists yet.
    const auto refuse = [&](Kind kind, const std::string& text) {
        if (mounted.isOwn)
            unmount(mountPoint);
        return ScanMountError(kind, text);
    };
    const std::string folder = paths::append(mountPoint, mounted.snapshot.backupFolder());
    const BackupPoint point = BackupPoint::read(folder, services_.preferredStoreUUID);
    // Backups are found by name, which doesn't prove that the date is right. With the key 1000, a
    // completion at 1002 passes and one at 1003 is refused. Without a readable date the check is
    // skipped.
    if (point.date && std::llabs(point.date->floorSeconds() - backup.key) > keyTolerance)
        throw refuse(Kind::wrongBackup, concat(backup.name, " on the backup disk completed at ", logDate(*point.date),
                                            ", not the listed backup (time zone?)"));

    // Holds the snapshot mounter and a copy of the path, so the tree can go on asking when this
    // object is gone.
    const auto isStillMounted = [mounter = services_.mounter, mountPoint] {
        const std::vector<MountedSnapshot> mounts = mounter->mountedSnapshots();
        return std::ranges::find(mounts, mountPoint, &MountedSnapshot::mountPoint) != mounts.end();
    };
    OpenedBackup opened{.tree = point.volumeFolder
                                    ? LiveBackupTree::open(paths::append(folder, *point.volumeFolder), isStillMounted)
                                    : nullptr,
        .mountedByScanner = mounted.isOwn,
        .release = [] {},
        .stillWanted = mounted.stillWanted};
    // A backup without a volume folder arrives here with a null tree too, and is refused in the
    // same way.
    if (!opened.tree)
        throw refuse(Kind::unreadableBackup, backup.name + " holds no readable volume folder");
    // The release takes the lock, so it mustn't be called while the lock is held. After the
    // mounter is gone it does nothing.
    if (mounted.isOwn)
        opened.release = [weak = weak_from_this(), mountPoint] {
            if (const std::shared_ptr<LiveScanMounter> self = weak.lock()) {
                const std::lock_guard guard(self->lock_);
                self->unmount(mountPoint);
            }
        };
    return opened;
}

// MARK: Looking for the disk

std::optional<BackupDiskLookup> LiveScanMounter::lastNotAttached()
{
    const std::lock_guard guard(lock_);
    return notAttached_;
}

BackupDiskLookup LiveScanMounter::lookUp()
{
    const platform::Time now = services_.now();
    // If the clock was set back, the answer seems to come from the future; its negative age would
    // pass for fresh, so it is asked for again.
    if (destinationInfo_ && destinationInfo_->at <= now) {
        // Only the answer itself is cached; own devices and present nodes are read anew, so a disk
        // that has disappeared is noticed at once.
        BackupDiskLookup known = lookup(destinationInfo_->info, now);
        known.cacheAge = now - destinationInfo_->at;
        // An answer that leads to a usable device, or a network destination, lasts 1800 s: at 600
        // s it is reused, at 1800 s it is not. Others last as long as the limits say.
        const bool isGood = known.info.kind == BackupDiskLookup::Info::Kind::notAsked || !known.volumeDevices().empty();
        if (*known.cacheAge < (isGood ? goodInfoInterval : limits_.emptyDestinationInfo))
            return known;
    }
    BackupDiskLookup::Info info;
    // The kind alone is stored here; the list of destinations stays empty.
    if (services_.isNetworkDestination())
        info.kind = BackupDiskLookup::Info::Kind::notAsked;
    else
        info = BackupDiskLookup::readDestinationInfo(services_.destinations, services_.probeVolume);
    destinationInfo_ = KnownInfo{std::move(info), now};
    return lookup(destinationInfo_->info, now);
}

BackupDiskLookup LiveScanMounter::lookup(const BackupDiskLookup::Info& info, platform::Time now) const
{
    BackupDiskLookup lookup;
    lookup.info = info;
    lookup.ownDevices = services_.ownDevices();
    // Without this step, reason() would report each of these devices as missing.
    for (const std::string& device : info.mountedSources()) {
        if (services_.deviceExists(device))
            lookup.presentNodes.insert(device);
    }
    lookup.at = now;
    return lookup;
}

// MARK: Cleaning up

void LiveScanMounter::unmount(const std::string& mountPoint)
{
    // After a failed mount there may be only the folder, and then there is nothing to unmount.
    if (isMounted(mountPoint)) {
        try {
            services_.mounter->unmount(mountPoint);
        } catch (const std::runtime_error&) {
            return; // tried again when leftovers are removed
        }
    }
    removeMountPoint(mountPoint);
}

void LiveScanMounter::leaveLateMount(const std::string& mountPoint)
{
    // The mount may have been completed between the time-out and now, in which case it is undone
    // at once.
    if (isMounted(mountPoint))
        return unmount(mountPoint);
    lateMounts_.insert(mountPoint);
    queue_.postAfter(limits_.lateMountRecheck, [this, mountPoint] { recheckLateMount(mountPoint); });
}

void LiveScanMounter::recheckLateMount(const std::string& mountPoint)
{
    const std::lock_guard guard(lock_);
    // The entry is gone if the mount was taken into use or cleaned up in the meantime; then it
    // mustn't be touched.
    if (lateMounts_.count(mountPoint) == 0)
        return;
    unmount(mountPoint);
    // If unmounting failed, the entry stays, and no further recheck is scheduled;
    // removeLeftoverMounts deals with it.
    if (!isMounted(mountPoint))
        lateMounts_.erase(mountPoint);
}

void LiveScanMounter::removeLeftoverMounts()
{
    const std::lock_guard guard(lock_);
    // Whether a backup is still being read isn't asked here, so opened backups have to be closed
    // before this is called.
    for (const MountedSnapshot& mount : services_.mounter->mountedSnapshots()) {
        if (isInMountFolder(mount.mountPoint))
            unmount(mount.mountPoint);
    }
    std::vector<std::string> names;
    try {
        names = platform::files::contents(mountFolder_);
    } catch (const platform::SystemError&) {
        return; // nothing was ever mounted
    }
    // The second pass is for folders whose mounts never came about or were already undone. The
    // removal fails on a folder that isn't empty, and so spares its contents.
    for (const std::string& name : names) {
        const std::string mountPoint = paths::append(mountFolder_, name);
        if (!isMounted(mountPoint) && ::rmdir(mountPoint.c_str()) == 0)
            lateMounts_.erase(mountPoint);
    }
}

void LiveScanMounter::shutDown()
{
    // Called without the lock, which removeLeftoverMounts takes itself. The mounts are read again
    // afterwards, so the cache is told what is still mounted when it removes its folder.
    removeLeftoverMounts();
    services_.cache->removeOwnFolder(services_.mounter->mountedSnapshots());
}

} // namespace corvane
