/*
 * Gives each running process a session folder of its own for snapshot mount points, and clears
 * away the folders that ended processes left behind. A session is marked as in use by a file lock
 * held for as long as its descriptor is open; the sweep tests that lock before it unmounts and
 * deletes. Where this process may not mount, a second session under another parent takes over the
 * mount points. Deletion is refused while something is still mounted inside, since it would
 * otherwise reach into the mounted volume.
 */
#include "Sources/Versions/VersionCache.h"

#include "Platform/Disks/MountNamespace.h"
#include "Platform/Disks/RemoveTree.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/Settings.h"
#include "Sources/Base/ExistingAncestor.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace corvane {

namespace files = platform::files;
namespace paths = platform::paths;
using platform::concat;
using platform::SystemError;

namespace {

constexpr const char* sessionPrefix = "versions-";
constexpr const char* startingPrefix = ".starting-"; // a session that isn't locked yet
constexpr const char* lockName = ".session.lock";
// Spares a session whose folder exists but whose lock may not have been taken yet.
constexpr double youngAge = 60; // seconds

/// A temporary folder may be everybody's: what somebody else put there is not to be trusted, nor a link to elsewhere.
bool isOwnFolder(const std::string& path)
{
    const auto info = files::info(path);
    return info && info->kind == platform::FileInfo::Kind::folder && info->owner == ::getuid();
}

// A mounted volume has another device number than the folder above it. Hard links lie on the same
// device, so they don't count as mounted.
bool isSomethingMountedAt(const std::string& folder)
{
    const auto own = files::info(folder);
    const auto parent = files::info(paths::parent(folder));
    return own && parent && own->device != parent->device;
}

std::optional<std::int32_t> processOf(const std::string& sessionName)
{
    // "versions-123-AB12CD34" gives 123. Since the name is split at each hyphen, the number can't
    // be negative, which `kill` would take for a process group.
    std::vector<std::string> parts = platform::split(sessionName, '-');
    std::erase(parts, "");
    std::int64_t process = 0;
    if (parts.size() < 3 || !platform::parseNumber(parts[1], process) || !std::in_range<std::int32_t>(process))
        return std::nullopt;
    return static_cast<std::int32_t>(process);
}

bool isLive(const std::string& session, const VersionCache::ProcessTest& isAlive)
{
    const platform::Descriptor lock(
        ::open(paths::append(session, lockName).c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
    // Failing to get the lock means that its owner still runs. If it is free, this brief hold ends
    // with the descriptor. The lock is asked first because the system may give an old process
    // number to a new process.
    if (lock)
        return ::flock(lock.get(), LOCK_EX | LOCK_NB) != 0;
    const std::optional<std::int32_t> process = processOf(paths::lastComponent(session));
    return process && isAlive(*process);
}

/// Hard links that nobody can unmount, since a crash has damaged the list of mounts.
void removeForgottenLinks(const std::string& mountPoints)
{
    for (const std::string& name : files::contentsIfReadable(mountPoints)) {
        const std::string point = paths::append(mountPoints, name);
        // The list of mounts may be incomplete, so each point is tested by device before anything
        // in it is deleted.
        if (!isSomethingMountedAt(point))
            platform::disks::removeTree(point);
    }
}

void removeSession(SnapshotMounting& mounter, const std::string& session)
{
    for (const MountedSnapshot& mount : VersionCache::mountsUnder(session, mounter.mountedSnapshots())) {
        try {
            mounter.unmount(mount.mountPoint);
            ::rmdir(mount.mountPoint.c_str());
        } catch (const std::exception&) {
            // It stays for the next sweep, and the session's folder with it.
        }
    }
    // Read again, because the first list still names what was just unmounted, and `removeFolder`
    // would refuse on its account.
    const std::vector<MountedSnapshot> mounted = mounter.mountedSnapshots();
    try {
        if (VersionCache::mountsUnder(session, mounted).empty())
            removeForgottenLinks(paths::append(session, "mnt"));
    } catch (const SystemError&) {
        // They stay as well.
    }
    VersionCache::removeFolder(session, mounted);
}

} // namespace

const std::string& VersionCache::defaultParent()
{
    // Worked out once and deliberately not destroyed, so the reference stays valid while the
    // process exits.
    static const auto& parent = *new std::string([] {
        // Only the folder above is resolved: a link in the place of the cache's own folder may be anybody's.
        const std::string& name = platform::Settings::shared().bundleIdentifier;
        const std::string shared = paths::append(resolvingExistingAncestor(platform::folders::temporary()), name);
        // For user 501 the second choice ends in "-501", for when the first belongs to somebody
        // else. The result of `mkdir` doesn't matter, as a folder that already exists will do if
        // it is the user's own.
        for (const std::string& folder : {shared, concat(shared, "-", ::getuid())}) {
            ::mkdir(folder.c_str(), 0700);
            if (isOwnFolder(folder))
                return folder;
        }
        return paths::append(resolvingExistingAncestor(platform::folders::caches()), name);
    }());
    return parent;
}

std::string VersionCache::linksParent() { return platform::machine::path("/private/var/links"); }

std::unique_ptr<VersionCache> VersionCache::startSession(const std::string& parent, const std::string& linksParent)
{
    const std::string suffix = concat(::getpid(), "-", platform::newUUID().substr(0, 8));
    auto session = std::make_unique<VersionCache>(paths::append(parent, sessionPrefix + suffix));
    // The folder is locked under its starting name and then renamed, so that it appears under its
    // final name with the lock already held. The lock belongs to the open file, not to the path,
    // and survives the renaming.
    VersionCache starting(paths::append(parent, startingPrefix + suffix));
    starting.lockSession();
    if (starting.lockFile_ && std::rename(starting.root_.c_str(), session->root_.c_str()) == 0)
        session->lockFile_ = std::move(starting.lockFile_);
    else
        session->lockSession();
    // From here on `mountRoot` and `newMountPoint` answer with the folders of this second session.
    if (!linksParent.empty() && !platform::disks::mayMount())
        session->links_ = startSession(linksParent);
    return session;
}

// Resolved so that it can be compared with the mount points that the system reports; on macOS, for
// example, /var is a link to /private/var.
VersionCache::VersionCache(const std::string& root) : root_(resolvingExistingAncestor(root)) {}

void VersionCache::lockSession()
{
    try {
        createFolder(root_);
    } catch (const SystemError&) {
        // A session without a lock is still usable; `isLive` then judges it by the process number
        // in its name.
        return;
    }
    const std::string path = paths::append(root_, lockName);
    platform::Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) == 0)
        lockFile_ = std::move(file);
}

void VersionCache::createFolder(const std::string& path) const
{
    const std::string parent = paths::parent(root_);
    files::createFolders(parent, 0700);
    // Checked before `path` is created, so that nothing is put into a folder that belongs to
    // somebody else.
    if (!isOwnFolder(parent))
        throw SystemError(EPERM, concat("cannot use ", parent));
    files::createFolders(path, 0700);
}

std::string VersionCache::mountRoot() const { return links_ ? links_->mountRoot() : paths::append(root_, "mnt"); }

std::string VersionCache::newMountPoint() const
{
    if (links_)
        return links_->newMountPoint();
    std::string point = paths::append(mountRoot(), platform::newUUID());
    createFolder(point);
    return point;
}

std::vector<MountedSnapshot> VersionCache::mountsUnder(
    const std::string& folder, const std::vector<MountedSnapshot>& mounted)
{
    const std::string resolved = resolvingExistingAncestor(folder);
    std::vector<MountedSnapshot> inside;
    for (const MountedSnapshot& mount : mounted) {
        if (paths::isInside(mount.mountPoint, resolved))
            inside.push_back(mount);
    }
    return inside;
}

bool VersionCache::removeOwnFolder(const std::vector<MountedSnapshot>& mounted) const
{
    const bool haveLinksGone = !links_ || links_->removeOwnFolder(mounted);
    // `removeFolder` stands first so that it runs even if the linked session couldn't be removed.
    return removeFolder(root_, mounted) && haveLinksGone;
}

// Returns false as soon as something may still be mounted or in use, and leaves the rest in place.
bool VersionCache::removeFolder(const std::string& folder, const std::vector<MountedSnapshot>& mounted)
{
    const std::string resolved = resolvingExistingAncestor(folder);
    if (!mountsUnder(resolved, mounted).empty())
        return false;
    const std::string mountPoints = paths::append(resolved, "mnt");
    // Catches mounts missing from the list, and looks at all points before the first one is
    // removed.
    for (const std::string& name : files::contentsIfReadable(mountPoints)) {
        if (isSomethingMountedAt(paths::append(mountPoints, name)))
            return false;
    }
    for (const std::string& name : files::contentsIfReadable(mountPoints)) {
        // `rmdir` takes only empty folders, so a point with contents stops the removal before the
        // recursive one below.
        if (::rmdir(paths::append(mountPoints, name).c_str()) != 0)
            return false;
    }
    try {
        files::remove(resolved);
        return true;
    } catch (const SystemError&) {
        return false;
    }
}

void VersionCache::removeStaleSessions(SnapshotMounting& mounter, const std::string& parent, const std::string& ownRoot,
    const ProcessTest& isAlive, platform::Time now)
{
    const std::string own = resolvingExistingAncestor(ownRoot);
    const std::string folder = resolvingExistingAncestor(parent);
    if (!isOwnFolder(parent))
        return;
    for (const std::string& name : files::contentsIfReadable(folder)) {
        const std::string session = paths::append(folder, name);
        if ((!name.starts_with(sessionPrefix) && !name.starts_with(startingPrefix)) || session == own ||
            !isOwnFolder(session))
            continue;
        const auto info = files::info(session);
        // A folder changed 30 seconds ago is left alone even without a lock; so is one with a date
        // in the future, as its age is negative.
        const bool isYoung = info && now.seconds - static_cast<double>(info->modifiedNanoseconds) / 1e9 < youngAge;
        if (!isYoung && !isLive(session, isAlive))
            removeSession(mounter, session);
    }
}

// Signal 0 delivers nothing and just tests whether the process exists. EPERM means that it does,
// but belongs to another user.
bool VersionCache::isProcessAlive(std::int32_t process) { return ::kill(process, 0) == 0 || errno == EPERM; }

} // namespace corvane
