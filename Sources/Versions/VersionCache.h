#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Ports/SnapshotMounting.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

/// Where versions read from backups are kept while the application runs, and where it mounts snapshots: a folder of one
/// session's own, which is locked for as long as the session lives. Sessions whose process ended without cleaning up
/// are removed by the next one. Any thread may use it.
///
///     PARENT/versions-PID-XXXXXXXX/.session.lock
///                                  mnt/UUID            snapshots are mounted here
///                                  v/BACKUP/DIGEST/    a copy folder: the item as it was in that backup
class VersionCache {
public:
    /// The folder that holds all sessions of this user.
    static const std::string& defaultParent();
    /// The same for the mount points of a process that may not mount: it shows a local snapshot as hard links, which
    /// can't leave the snapshot's disk. The copies stay out of there, since that disk may be full.
    static std::string linksParent();

    /// Other sessions see the new folder only once it is locked. Never throws: if the folder can't be made, the calls
    /// that need it fail later. Where this process may not mount, the mount points lie in a session below
    /// `linksParent`, if that is given.
    static std::unique_ptr<VersionCache> startSession(const std::string& parent, const std::string& linksParent = "");

    /// Doesn't access the file system.
    explicit VersionCache(const std::string& root);
    VersionCache(const VersionCache&) = delete;
    VersionCache& operator=(const VersionCache&) = delete;

    const std::string& root() const { return root_; }
    std::string mountRoot() const;
    /// A new empty folder. Throws `platform::SystemError`.
    std::string newMountPoint() const;

    /// False where something is mounted inside, and then nothing is removed.
    bool removeOwnFolder(const std::vector<MountedSnapshot>& mounted) const;
    static bool removeFolder(const std::string& folder, const std::vector<MountedSnapshot>& mounted);
    static std::vector<MountedSnapshot> mountsUnder(
        const std::string& folder, const std::vector<MountedSnapshot>& mounted);

    using ProcessTest = std::function<bool(std::int32_t process)>;
    /// Removes the sessions whose processes have ended, and their leftover mounts. Recently created sessions are
    /// spared.
    static void removeStaleSessions(SnapshotMounting& mounter, const std::string& parent, const std::string& ownRoot,
        const ProcessTest& isAlive, platform::Time now);
    static bool isProcessAlive(std::int32_t process);

    /// Where the copy of an item belongs, whether or not there is one.
    std::string copyURL(const std::string& path, std::int64_t backupKey) const;
    /// The copy, if there is one. Counts as a use.
    std::optional<std::string> cachedCopy(const std::string& path, std::int64_t backupKey);
    /// Makes the folder for a copy. Throws `platform::SystemError`.
    void makeCopyFolder(const std::string& copy) const;
    /// Registers a finished copy and evicts others to make room for it.
    void addCopy(const std::string& copy);

    /// Sets the copies that are on screen, which are never evicted.
    void releaseCopies(const std::set<std::string>& stillInUse, platform::Time now);
    /// Evicts the least recently used copies until the rest fits, and returns their number.
    int trim(const std::optional<std::string>& keeping = std::nullopt);
    /// Removes all that were last used before that time.
    void discardCopies(platform::Time usedBefore);

    std::int64_t maxTotalBytes = 500ll << 20;

private:
    void lockSession();
    void createFolder(const std::string& path) const;
    std::string copiesRoot() const;

    std::string root_;
    platform::Descriptor lockFile_;
    std::unique_ptr<const VersionCache> links_; // the session with the mount points, if that is another one

    std::mutex useLock_;
    std::map<std::string, platform::Time> lastUse_; // by copy folder
    std::set<std::string> inUse_;                   // copy folders
};

} // namespace corvane
