#include "Sources/Versions/VersionReader.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/ExistingAncestor.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/UILanguage.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::concat;
using platform::TextKey;
using ReadFailure = ReadError::Kind;
using Source = VersionSource::Kind;

namespace {

std::string textOf(const SnapshotMountError& error)
{
    switch (error.kind()) {
    case SnapshotMountError::Kind::refused: return concat("refused: ", error.text());
    case SnapshotMountError::Kind::failed: return error.text();
    case SnapshotMountError::Kind::noSuchSnapshot: return "no such snapshot";
    case SnapshotMountError::Kind::busy: return "snapshot already mounted";
    case SnapshotMountError::Kind::notPermitted: return "operation not permitted";
    case SnapshotMountError::Kind::timedOut: break;
    }
    return "timed out";
}

ReadError lookupError(int number)
{
    switch (number) {
    case EPERM:
    case EACCES: return ReadFailure::notPermitted;
    case ENOENT:
    case ENOTDIR: return ReadFailure::fileNotInBackup;
    case EDEADLK: return ReadFailure::onlyInCloud;
    default: return ReadError::failed(platform::errorText(number));
    }
}

/// The real place of a folder. What lies in a folder that is only in the cloud is not missing, but there as well.
std::string resolvedFolder(const std::string& folder)
{
    const std::optional<std::string> resolved = paths::real(folder);
    const int error = errno;
    try {
        std::string existing = folder;
        while (existing != "/" && !files::exists(existing))
            existing = paths::parent(existing);
        files::checkPlaceholder(existing);
    } catch (const platform::SystemError& refusal) {
        throw lookupError(refusal.number());
    }
    if (!resolved)
        throw lookupError(error);
    return *resolved;
}

} // namespace

std::optional<MountedSnapshot> VersionReader::mountedSnapshot(const VersionSource& source)
{
    const std::optional<std::string> name = source.snapshotName();
    if (!name)
        return std::nullopt;
    if (source.kind == Source::backup)
        return services_.mounter->mountedBackup(*name, services_.ownDevices());
    const std::vector<MountedSnapshot> mounted = services_.mounter->mountedSnapshots();
    const auto found = std::ranges::find_if(mounted, [&, own = services_.dataVolumeDevice()](const auto& mount) {
        return mount.snapshot == *name && mount.device == own;
    });
    return found == mounted.end() ? std::nullopt : std::optional(*found);
}

std::string VersionReader::dataVolume()
{
    if (std::optional<std::string> device = services_.dataVolumeDevice())
        return std::move(*device);
    // tr: Reason a version can’t be read or restored: the disk with the user’s files wasn’t found. Shown after “… can’t
    // be read:” or “The restore failed:” in the window, so it starts lowercase and has no final period.
    throw ReadError::failed(UILanguage::engineString("the Data volume wasn't found"));
}

VersionReader::Mount VersionReader::mountFor(const Access& access, bool holdsTurn, const Guard& guard)
{
    const bool isBackup = access.source.kind == Source::backup;
    if (access.source.kind == Source::unavailable)
        throw ReadError::failed("no source");
    if (const auto existing = mountedSnapshot(access.source))
        return {*existing, false};
    if (isBackup && access.existingMountsOnly)
        throw ReadError::needsClick();

    const std::vector<std::string> devices = isBackup ? backupDevices(access) : std::vector{dataVolume()};
    if (isBackup && access.mayAttach) {
        if (const auto attached = mountedSnapshot(access.source))
            return {*attached, false};
    }
    if (devices.empty())
        throw ReadError::destinationNotConnected();
    if (access.isCancelled())
        throw ReadError(ReadFailure::cancelled);
    if (isBackup && diskTurns_ && !holdsTurn)
        throw NeedsDiskTurn();
    access.progress(Stage::opening);
    return mountSnapshot(access.source, devices, std::nullopt, guard);
}

std::vector<std::string> VersionReader::backupDevices(const Access& access)
{
    const std::set<std::string> own = services_.ownDevices();
    DestinationRoute::Resolver resolver;
    {
        const std::lock_guard guard(stateLock_);
        resolver = route_;
    }
    if (const std::optional<DestinationRoute> route = resolver ? resolver(access.source) : std::nullopt)
        return {routedDevice(*route, own)};

    std::vector<std::string> devices = services_.destinations->presentDevices();
    std::erase_if(devices, [&](const std::string& device) { return own.contains(device); });
    if (!devices.empty() || !access.mayAttach)
        return devices;
    access.progress(Stage::connecting);
    try {
        devices = services_.destinations->attach();
    } catch (const std::exception& error) {
        throw ReadError::destinationNotConnected(error.what());
    }
    std::erase_if(devices, [&](const std::string& device) { return own.contains(device); });
    return devices;
}

/// A backup's mount ends with its disk, or alone.
ReadError VersionReader::errorOfLostMount(Access access)
{
    access.mayAttach = false;
    try {
        if (access.source.kind == Source::backup && backupDevices(access).empty())
            return ReadError::destinationNotConnected();
    } catch (const ReadError& error) {
        return error;
    }
    return ReadFailure::snapshotGone;
}

std::string VersionReader::routedDevice(const DestinationRoute& route, const std::set<std::string>& ownDevices)
{
    if (!route.isListed)
        throw ReadError(ReadFailure::backupNotOnDestination);
    std::optional<std::string> device = services_.destinations->mountedDevice(route.volumeUUIDs);
    if (!device || ownDevices.contains(*device))
        throw ReadError::otherDiskNotConnected(route.name, route.isNetwork);
    return std::move(*device);
}

VersionReader::Mount VersionReader::mountSnapshot(const VersionSource& source, const std::vector<std::string>& devices,
    std::optional<double> timeout, const Guard& guard)
{
    for (const std::string& device : devices) {
        if (std::optional<Mount> mount = tryMount(source, device, timeout, guard))
            return std::move(*mount);
    }
    throw ReadError(
        source.kind == Source::localSnapshot ? ReadFailure::snapshotGone : ReadFailure::backupNotOnDestination);
}

/// Nothing where the device doesn't have the snapshot.
std::optional<VersionReader::Mount> VersionReader::tryMount(
    const VersionSource& source, const std::string& device, std::optional<double> timeout, const Guard& guard)
{
    std::optional<std::string> name = source.snapshotName();
    if (source.kind == Source::backup)
        name = services_.mounter->nameOnDisk(*name, device);
    if (!name)
        return std::nullopt;
    const std::string point = cache_->newMountPoint();
    try {
        if (timeout)
            services_.mounter->mount(*name, device, point, *timeout);
        else
            services_.mounter->mount(*name, device, point);
    } catch (const SnapshotMountError& error) {
        if (error.kind() == SnapshotMountError::Kind::timedOut) {
            if (isMounted(point)) {
                unmountOwn(point, guard);
            } else {
                addLeftover(point);
                recheckQueue_.postAfter(limits_.lateMountRecheck, [this, point] { recheckLateMount(point); });
            }
            // tr: Reason a version can’t be read: opening the snapshot that holds it took too long. Shown after “…
            // can’t be read:” in the window, so it starts lowercase and has no final period.
            throw ReadError::failed(UILanguage::engineString("mounting timed out"));
        }
        if (::rmdir(point.c_str()) != 0 && isMounted(point))
            addLeftover(point);
        switch (error.kind()) {
        case SnapshotMountError::Kind::noSuchSnapshot: return std::nullopt;
        case SnapshotMountError::Kind::notPermitted: throw ReadError(ReadFailure::notPermitted);
        case SnapshotMountError::Kind::busy:
            if (const auto existing = mountedSnapshot(source))
                return Mount{*existing, false};
            break;
        default: break;
        }
        throw ReadError::failed(textOf(error));
    } catch (...) {
        ::rmdir(point.c_str());
        throw;
    }
    if (isMounted(point))
        return Mount{{*name, device, point}, true};
    ::rmdir(point.c_str());
    // tr: Reason a version can’t be read: the snapshot that holds it couldn’t be opened. Shown after “… can’t be read:”
    // in the window, so it starts lowercase and has no final period.
    throw ReadError::failed(UILanguage::engineString("the snapshot didn’t mount"));
}

std::optional<MountedSnapshot> VersionReader::mountAt(const std::string& point)
{
    const std::string resolved = resolvingExistingAncestor(point);
    const std::vector<MountedSnapshot> mounted = services_.mounter->mountedSnapshots();
    const auto found = std::ranges::find_if(mounted,
        [&](const MountedSnapshot& mount) { return mount.mountPoint == point || mount.mountPoint == resolved; });
    return found == mounted.end() ? std::nullopt : std::optional(*found);
}

void VersionReader::unmountOwn(const std::string& point, const Guard&)
{
    try {
        services_.mounter->unmount(point);
    } catch (const std::exception&) {
        if (isMounted(point))
            return addLeftover(point);
    }
    ::rmdir(point.c_str());
}

void VersionReader::addLeftover(const std::string& point)
{
    const std::lock_guard guard(stateLock_);
    leftovers_.push_back(point);
}

void VersionReader::recheckLateMount(const std::string& point)
{
    lock_.lock();
    const Guard guard(lock_, std::adopt_lock);
    {
        const std::lock_guard state(stateLock_);
        if (std::erase(leftovers_, point) == 0)
            return;
    }
    unmountOwn(point, guard); // which remembers it again where that fails
}

/// Local snapshots hold the data volume itself; backups hold it in a folder beside those of other volumes.
std::string VersionReader::itemURL(const std::string& path, const Place& place, const VersionSource& source) const
{
    const std::string normalized = JournalPath::normalize(path);
    if (source.kind == Source::localSnapshot)
        return normalized == "/" ? place.root : place.root + normalized;

    const std::string backup = paths::append(place.root, place.backupFolder);
    int error = 0;
    if (!files::info(backup, &error)) {
        if (error == EPERM || error == EACCES)
            throw ReadError(ReadFailure::notPermitted);
        const std::string reason = platform::errorText(error);
        // tr: Reason a version can’t be read: the backup lacks its folder. %1$@ is the folder’s name, %2$@ the system’s
        // reason. Shown after “… can’t be read:” in the window, so it starts lowercase and has no final period.
        const auto key = TextKey("the backup has no %@.backup folder (%@)");
        throw ReadError::failed(UILanguage::engineString({key, paths::withoutExtension(place.backupFolder), reason}));
    }
    const std::optional<std::string> volume = BackupPoint::read(backup, preferredStoreUUID_).volumeFolder;
    if (!volume) {
        // tr: Reason a version can’t be read: nothing was found in the backup. Shown after “… can’t be read:” in the
        // window, so it starts lowercase and has no final period.
        throw ReadError::failed(UILanguage::engineString("the backup holds no volume folder (it may not be readable)"));
    }
    const std::string root = paths::append(backup, *volume);
    return normalized == "/" ? root : root + normalized;
}

VersionReader::Place::Place(const MountedSnapshot& mount)
    : root(resolvingExistingAncestor(mount.mountPoint)), backupFolder(mount.backupFolder())
{}

VersionReader::Item VersionReader::locateItem(const std::string& path, Place& place, const VersionSource& source) const
{
    const files::RefusingPlaceholders refusing;
    const std::string& root = place.root;
    const std::string item = itemURL(path, place, source);
    const std::string name = paths::lastComponent(item);
    Item found;
    if (item == root) {
        found.path = root;
    } else {
        // A link in a backup must not lead out of it.
        if (std::string given = paths::parent(item); given != place.lastFolder) {
            place.lastResolved = resolvedFolder(given);
            place.lastFolder = std::move(given);
        }
        const std::string& folder = place.lastResolved;
        if (!paths::isInside(folder, root) || name == "." || name == "..")
            throw ReadError(ReadFailure::fileNotInBackup);
        found.path = paths::append(folder, name);
    }
    int error = 0;
    const auto info = files::info(found.path, &error);
    if (!info)
        throw lookupError(error);
    found.info = *info;
    return found;
}

} // namespace corvane
