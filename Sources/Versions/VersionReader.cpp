/*
 * Runs work on items inside snapshots, one access at a time. reachItem decides whether to queue
 * for the backup disk first; withBackupItem then takes lock_, gets a mount, locates the item and
 * hands it to the body, and leaving it ends an own mount before unlocking. Because a vanished
 * mount makes items look deleted, MountUse can tell whether its mount is still there. stateLock_
 * guards closed_ separately, so close can stop an access that still holds lock_.
 */
#include "Sources/Versions/VersionReader.h"

#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Language/Settings.h"
#include "Sources/Backups/Disks/LiveDestinationLocator.h"
#include "Sources/Backups/Disks/LiveSnapshotMounter.h"
#include "Sources/Backups/Disks/MountedBackupContents.h"

namespace corvane {

using ReadFailure = ReadError::Kind;

namespace {

constexpr double mountTimeout = 60;   // seconds
constexpr double attachTimeout = 120; // seconds
constexpr double lockInterval = 0.1;  // seconds between two looks at whether somebody cancelled

// The mount root is a folder inside a session, so two steps up is the folder that holds all
// sessions. The mounter gets both.
VersionReader::Services liveServices(const VersionCache& cache)
{
    VersionReader::Services services;
    const std::string session = platform::paths::parent(cache.mountRoot());
    services.mounter =
        std::make_shared<LiveSnapshotMounter>(cache.mountRoot(), platform::paths::parent(session), mountTimeout);
    services.destinations = std::make_shared<LiveDestinationLocator>(attachTimeout);
    services.dataVolumeDevice = [] { return LiveSnapshotMounter::volumeSource(platform::machine::dataVolume); };
    services.ownDevices = [] { return LiveSnapshotMounter::ownDisks(); };
    return services;
}

} // namespace

VersionReader::VersionReader(std::unique_ptr<VersionCache> cache, std::optional<std::string> preferredStoreUUID)
    : VersionReader(std::move(cache), {}, std::move(preferredStoreUUID), {})
{}

// A missing mounter replaces all services, not just that one. cache_ is declared before services_
// and so is already set when liveServices uses it.
VersionReader::VersionReader(std::unique_ptr<VersionCache> cache, Services services,
    std::optional<std::string> preferredStoreUUID, const Limits& limits)
    : cache_(std::move(cache)),
      services_(services.mounter ? std::move(services) : liveServices(*cache_)),
      preferredStoreUUID_(std::move(preferredStoreUUID)),
      limits_(limits),
      recheckQueue_(platform::Settings::shared().bundleIdentifier + ".versions.mounts", platform::Quality::utility)
{}

void VersionReader::setRoute(DestinationRoute::Resolver route)
{
    const std::lock_guard guard(stateLock_);
    route_ = std::move(route);
}

bool VersionReader::isClosed()
{
    const std::lock_guard guard(stateLock_);
    return closed_;
}

VersionReader::Guard VersionReader::lockUnlessCancelled(const CancellationTest& isCancelled)
{
    while (!lock_.lock(lockInterval)) {
        if (isCancelled())
            throw ReadError(ReadFailure::cancelled);
    }
    // The semaphore is already held here; the guard only takes over its release, also for the
    // throw below. The second test catches a cancellation during the last wait.
    Guard guard(lock_, std::adopt_lock);
    if (isCancelled())
        throw ReadError(ReadFailure::cancelled);
    return guard;
}

void VersionReader::reachItem(const Access& access, const ItemBody& body)
{
    Access stoppable = access;
    stoppable.isCancelled = [&] { return access.isCancelled() || isClosed(); };
    const auto readAtDisk = [&] {
        diskTurns_->withUserRead(std::nullopt, stoppable.isCancelled, [&] { withBackupItem(stoppable, true, body); });
    };

    // Whoever waits for the disk holds no lock of the reader, so that others can read elsewhere meanwhile.
    if (diskTurns_ && access.source.kind == VersionSource::Kind::backup && !access.existingMountsOnly &&
        !mountedSnapshot(access.source))
        return readAtDisk();
    try {
        return withBackupItem(stoppable, false, body);
    } catch (const NeedsDiskTurn&) {
        // Its mount went away since the look above.
    }
    // The exception has left withBackupItem and thereby released lock_, so this wait for the disk
    // doesn't hold it either.
    readAtDisk();
}

/// The mount that one access works in. One of the reader's own ends with it.
class VersionReader::MountUse {
public:
    // mount_ has to be declared before hold_ and atFirst_, since point() reads it while they are
    // initialised.
    MountUse(VersionReader& reader, const Guard& guard, Mount mount)
        : reader_(reader),
          guard_(guard),
          mount_(std::move(mount)),
          hold_(mount_.isOwn ? platform::disks::SnapshotHold() : platform::disks::SnapshotHold(point())),
          atFirst_(platform::files::info(point()))
    {}
    ~MountUse()
    {
        if (mount_.isOwn)
            reader_.unmountOwn(point(), guard_);
    }
    MountUse(const MountUse&) = delete;
    MountUse& operator=(const MountUse&) = delete;

    const MountedSnapshot& snapshot() const { return mount_.snapshot; }

    /// Another process's mount may end at any time, and a snapshot may be deleted under any mount. Either way its
    /// items then look deleted.
    bool isStillThere() const
    {
        // The mount point can outlive its mount as a plain folder on another device, so its
        // existence proves nothing and the device is compared.
        const auto now = platform::files::info(point());
        if (!atFirst_ || !now || now->device != atFirst_->device)
            return false;
        const std::optional<MountedSnapshot> mounted = reader_.mountAt(point());
        return mounted && reader_.mounter().snapshotExists(*mounted);
    }

private:
    const std::string& point() const { return mount_.snapshot.mountPoint; }

    VersionReader& reader_;
    const Guard& guard_;
    const Mount mount_;
    const platform::disks::SnapshotHold hold_; // keeps a backup from being thinned; an own mount does that by itself
    const std::optional<platform::FileInfo> atFirst_;
};

void VersionReader::withBackupItem(const Access& access, bool holdsTurn, const ItemBody& body)
{
    // The guard has to come before the mount: locals are destroyed in reverse order, and the
    // unmounting in ~MountUse needs the lock still held.
    const Guard guard = lockUnlessCancelled(access.isCancelled);
    const MountUse mount(*this, guard, mountFor(access, holdsTurn, guard));
    const auto checkSource = [&] {
        if (!mount.isStillThere())
            throw errorOfLostMount(access);
    };
    try {
        Place place(mount.snapshot());
        const Item item = locateItem(access.path, place, access.source);
        body({item.path, item.info, access.isCancelled, checkSource});
    } catch (const ReadError& error) {
        // An item reported as not in the backup may just have vanished with its mount; then
        // checkSource throws the reason for the loss instead. Cancellations and snapshotGone pass
        // unchanged.
        if (error.kind() != ReadFailure::cancelled && error.kind() != ReadFailure::snapshotGone)
            checkSource();
        throw;
    }
    // A body that found nothing may return normally, which the catch above doesn't cover.
    if (access.provesAbsence)
        checkSource();
}

std::optional<VersionReader::Stats> VersionReader::statInLocalSnapshot(const std::vector<std::string>& paths,
    const VersionSource& source, const StatLimits& limits, const CancellationTest& isCancelled)
{
    if (source.kind != VersionSource::Kind::localSnapshot)
        throw ReadError::needsClick();
    if (!lock_.lock(limits.lockWait))
        return std::nullopt;
    const Guard guard(lock_, std::adopt_lock);
    const auto isStopped = [&] { return isCancelled() || isClosed(); };
    if (isStopped())
        return std::nullopt;

    // A mount that is already there is borrowed and stays; one made here ends with this call.
    const std::optional<MountedSnapshot> existing = mountedSnapshot(source);
    const MountUse mount(*this, guard,
        existing ? Mount{*existing, false} : mountSnapshot(source, {dataVolume()}, limits.mountTimeout, guard));
    Place place(mount.snapshot());
    Stats stats;
    for (const std::string& path : paths) {
        // Cancelling before the mount gives nothing, but from here on it throws, and the results
        // so far are dropped.
        if (isStopped())
            throw ReadError(ReadFailure::cancelled);
        try {
            const Item item = locateItem(path, place, source);
            if (place.lastResolved != place.lastFolder && item.path != place.root) // it lies behind a link
                throw ReadError(ReadFailure::fileNotInBackup);
            stats[path] = MountedBackupContents::stat(item.path, item.info);
        } catch (const ReadError& error) {
            // Of three paths, one found, one absent and one refused, the map gets a value, an
            // empty value and no entry.
            if (error.kind() == ReadFailure::fileNotInBackup)
                stats[path] = std::nullopt;
        }
    }
    // Once the mount is lost, paths may have been recorded as absent wrongly, so all answers are
    // dropped.
    return mount.isStillThere() ? std::optional(std::move(stats)) : std::nullopt;
}

void VersionReader::discardCopies(platform::Time usedBefore)
{
    lock_.lock();
    const Guard guard(lock_, std::adopt_lock);
    cache_->discardCopies(usedBefore);
}

void VersionReader::close()
{
    {
        const std::lock_guard guard(stateLock_);
        // Set before the wait, since this is what tells the running access to stop and release
        // lock_.
        closed_ = true;
    }
    if (!lock_.lock(limits_.closeWait)) // it reads from a share that doesn't answer
        return;
    const Guard guard(lock_, std::adopt_lock);
    std::vector<std::string> leftovers;
    {
        const std::lock_guard state(stateLock_);
        // Taken out in one step, so that stateLock_ isn't held while unmounting.
        leftovers.swap(leftovers_);
    }
    for (const std::string& point : leftovers)
        unmountOwn(point, guard);
    // Comes last, with a fresh list of mounts: removeOwnFolder removes nothing while something is
    // mounted inside.
    cache_->removeOwnFolder(services_.mounter->mountedSnapshots());
}

} // namespace corvane
