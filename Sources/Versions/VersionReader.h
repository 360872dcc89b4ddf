#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Semaphore.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Backups/Disks/BackupDiskTurns.h"
#include "Sources/Backups/FileStat.h"
#include "Sources/Backups/Ports/BackupDestinationLocating.h"
#include "Sources/Backups/Ports/SnapshotMounting.h"
#include "Sources/Backups/ReadError.h"
#include "Sources/Backups/VersionSource.h"
#include "Sources/Index/DestinationRoute.h"
#include "Sources/Versions/VersionCache.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <vector>

namespace corvane {

/// Reaches items as they were in a backup: mounts the right snapshot read-only for a moment and looks the item up in
/// it, or copies it into the version cache. Reads are serialised, and a waiting read can be cancelled. Calls block and
/// may come from any thread. Nothing is ever fetched from the cloud.
class VersionReader {
public:
    enum class Stage {
        connecting, // to a backup disk that isn't there yet
        opening,    // a snapshot
        copying,    // into the cache
    };
    using CancellationTest = std::function<bool()>;
    using StageCallback = std::function<void(Stage)>;

    static constexpr std::int64_t largestSize = 1ll << 30;
    static constexpr std::int64_t largestAutomaticSize = 100ll << 20;

    /// The reader's dependencies on the system.
    struct Services {
        std::shared_ptr<SnapshotMounting> mounter;
        std::shared_ptr<BackupDestinationLocating> destinations;
        std::function<std::optional<std::string>()> dataVolumeDevice;
        std::function<std::set<std::string>()> ownDevices; // this computer's own disks: never a backup's
    };
    struct Limits {
        std::int64_t maxBytes = largestSize;                // the largest item that is read at all
        std::int64_t automaticLimit = largestAutomaticSize; // the largest that is read without a click
        double copyDeadline = 600;                          // seconds
        double lateMountRecheck = 15;                       // seconds until a timed-out mount is checked again
        double closeWait = 15;                              // seconds that `close` waits for the running read
    };

    /// `preferredStoreUUID`: the data volume's event store, which tells its folder in a backup from other volumes'.
    VersionReader(std::unique_ptr<VersionCache> cache, std::optional<std::string> preferredStoreUUID);
    VersionReader(std::unique_ptr<VersionCache> cache, Services services, std::optional<std::string> preferredStoreUUID,
        const Limits& limits);
    VersionReader(const VersionReader&) = delete;
    VersionReader& operator=(const VersionReader&) = delete;

    /// Call it before the reader is shared between threads. Without it, access to the backup disk is not arbitrated.
    void setDiskTurns(std::shared_ptr<BackupDiskTurns> turns) { diskTurns_ = std::move(turns); }
    void setRoute(DestinationRoute::Resolver route);

    VersionCache& cache() { return *cache_; }
    SnapshotMounting& mounter() { return *services_.mounter; }

    struct Request {
        std::string path; // as it was on this computer
        std::int64_t backupKey = 0;
        VersionSource source;
        bool userClicked = false;              // required for reading a backup disk
        std::optional<std::int64_t> sizeLimit; // the caller's own
        bool mayAttach = false;                // an absent destination may be attached
    };
    /// The copy of that version in the cache, made now if need be. Throws `ReadError`, or what the system said when
    /// the cache could not be written or a tool not be run.
    std::string read(const Request& request, const CancellationTest& isCancelled, const StageCallback& progress);
    /// Drops the copies that were last used before that time and aren't shown.
    void discardCopies(platform::Time usedBefore);

    /// How an item in a backup is reached.
    struct Access {
        std::string path; // as it was on this computer
        VersionSource source;
        bool mayAttach = false;
        bool existingMountsOnly = false; // else `needsClick`; local snapshots are mounted all the same
        /// If set, a mount that disappears meanwhile throws as `OpenItem::checkSource` does, so an item that `body`
        /// doesn't find really is absent.
        bool provesAbsence = false;
        CancellationTest isCancelled;
        StageCallback progress;
    };
    /// An item while its snapshot is mounted.
    struct OpenItem {
        std::string path; // inside the snapshot
        platform::FileInfo info;
        CancellationTest isStopped;
        /// Throws `snapshotGone` if the mount has ended or its snapshot was deleted, or what says that the backup disk
        /// isn't connected any more. What vanishes with a snapshot looks like a shorter folder, not like an error, so a
        /// copy calls this before it counts as complete.
        std::function<void()> checkSource;
    };
    /// Runs `body` on the item while its snapshot is mounted and gives its answer. It waits for its turn at the backup
    /// disk if it needs that. `body` gets an `OpenItem` and must not use the reader.
    /// Throws `ReadError` and what `body` throws.
    template <class Body>
    auto withItem(const Access& access, const Body& body)
    {
        std::optional<std::invoke_result_t<const Body&, const OpenItem&>> result;
        reachItem(access, [&](const OpenItem& item) { result.emplace(body(item)); });
        return std::move(*result);
    }

    /// The mount that already shows the source's snapshot.
    std::optional<MountedSnapshot> mountedSnapshot(const VersionSource& source);

    /// By path. An empty value means that the item is absent; a path without an entry is unknown.
    using Stats = std::map<std::string, std::optional<FileStat>>;
    struct StatLimits {
        double lockWait = 0.1;    // seconds to wait while the reader is busy
        double mountTimeout = 10; // seconds
    };
    /// Looks many paths up in one local snapshot. Nothing where the reader is busy or closed, or where the snapshot
    /// went away meanwhile. Throws as `withItem` does.
    std::optional<Stats> statInLocalSnapshot(const std::vector<std::string>& paths, const VersionSource& source,
        const StatLimits& limits, const CancellationTest& isCancelled);

    /// Cancels the running read, unmounts what is left and removes the cache. Later reads are cancelled. If the
    /// running read hangs, it is left alone, and the next start cleans up.
    void close();

private:
    /// Held for as long as one item is worked on.
    class WorkLock {
    public:
        bool lock(double seconds) { return semaphore_.wait(platform::Deadline::after(seconds)); }
        void lock() { semaphore_.wait(); }
        void unlock() { semaphore_.signal(); }

    private:
        platform::Semaphore semaphore_{1};
    };
    using Guard = std::unique_lock<WorkLock>;

    struct Mount {
        MountedSnapshot snapshot;
        bool isOwn = false; // made for this one use
    };
    class MountUse;
    struct Item {
        std::string path;
        platform::FileInfo info;
    };
    /// A mount in which items are looked up. Neighbours share the resolution of their folder.
    struct Place {
        explicit Place(const MountedSnapshot& mount);

        std::string root;
        std::string backupFolder; // its name in `root`, for a backup
        std::string lastFolder;
        std::string lastResolved;
    };
    struct NeedsDiskTurn {};
    using ItemBody = std::function<void(const OpenItem&)>;

    bool isClosed();
    void reachItem(const Access& access, const ItemBody& body);
    void withBackupItem(const Access& access, bool holdsTurn, const ItemBody& body);
    Guard lockUnlessCancelled(const CancellationTest& isCancelled);

    Mount mountFor(const Access& access, bool holdsTurn, const Guard& guard);
    std::vector<std::string> backupDevices(const Access& access);
    ReadError errorOfLostMount(Access access);
    std::string routedDevice(const DestinationRoute& route, const std::set<std::string>& ownDevices);
    std::string dataVolume();
    Mount mountSnapshot(const VersionSource& source, const std::vector<std::string>& devices,
        std::optional<double> timeout, const Guard& guard);
    std::optional<Mount> tryMount(
        const VersionSource& source, const std::string& device, std::optional<double> timeout, const Guard& guard);
    std::optional<MountedSnapshot> mountAt(const std::string& point);
    bool isMounted(const std::string& point) { return mountAt(point).has_value(); }
    void unmountOwn(const std::string& point, const Guard& guard);
    void addLeftover(const std::string& point);
    void recheckLateMount(const std::string& point);

    std::string itemURL(const std::string& path, const Place& place, const VersionSource& source) const;
    Item locateItem(const std::string& path, Place& place, const VersionSource& source) const;

    std::string copyVersion(const OpenItem& item, const Request& request, const StageCallback& progress);
    std::int64_t checkedSize(const OpenItem& item, const Request& request) const;

    const std::unique_ptr<VersionCache> cache_;
    const Services services_;
    const std::optional<std::string> preferredStoreUUID_;
    const Limits limits_;
    std::shared_ptr<BackupDiskTurns> diskTurns_;

    WorkLock lock_;
    std::mutex stateLock_; // for the three below; never held while waiting
    bool closed_ = false;
    std::vector<std::string> leftovers_; // mount points that still have to be cleaned up
    DestinationRoute::Resolver route_;

    platform::SerialQueue recheckQueue_; // the last member: its jobs use all others
};

} // namespace corvane
