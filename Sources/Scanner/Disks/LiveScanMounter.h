#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Backups/Ports/SnapshotMounting.h"
#include "Sources/Scanner/Disks/ScanMounting.h"
#include "Sources/Versions/VersionCache.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Opens backups for the scanner: through Time Machine's mounts, else through its own, which lie in a private folder
/// and end with the mounter. A mounted backup is used only if it is the one that Time Machine lists.
class LiveScanMounter final : public ScanMounting, public std::enable_shared_from_this<LiveScanMounter> {
public:
    struct Services {
        std::shared_ptr<VersionCache> cache; // the session whose folder holds the mount points
        std::shared_ptr<SnapshotMounting> mounter;
        std::function<std::set<std::string>()> ownDevices;        // this computer's own
        std::function<std::vector<std::string>()> sessionDevices; // connected for a scan of the user's
        std::function<bool(const std::string& device)> deviceExists;
        std::function<bool()> isNetworkDestination;
        BackupDiskLookup::Destinations destinations;
        BackupDiskLookup::Probe probeVolume;
        std::optional<std::string> preferredStoreUUID; // see `BackupPoint::read`
        platform::Clock now = platform::Time::now;
    };
    struct Limits { // seconds
        double mount = 120;
        double lateMountRecheck = 15;      // after a mount that timed out
        double emptyDestinationInfo = 300; // how long a result without a disk is cached
    };

    LiveScanMounter(Services services, const Limits& limits);

    OpenedBackup open(const ScanBackupRef& backup) override;
    void removeLeftoverMounts() override;
    bool timeMachineMountsBackups() override;
    bool scannerMounts(const std::string& device) override;
    std::optional<BackupDiskLookup> lastNotAttached() override;

    /// Removes its mounts and its folder.
    void shutDown();

private:
    using StillWanted = std::function<bool()>;
    struct Candidate {
        std::string device;
        StillWanted stillWanted;
    };
    struct MountedBackup {
        MountedSnapshot snapshot;
        bool isOwn = false;
        StillWanted stillWanted;
    };
    struct KnownInfo {
        BackupDiskLookup::Info info;
        platform::Time at;
    };

    std::optional<MountedBackup> findMounted(const std::string& snapshot, const std::vector<std::string>& connected);
    std::vector<Candidate> candidates(const std::vector<std::string>& connected);
    BackupDiskLookup lookUp();
    BackupDiskLookup lookup(const BackupDiskLookup::Info& info, platform::Time now) const;
    std::vector<std::string> connectedDevices() const;

    /// Nothing where the device has no such snapshot.
    std::optional<MountedBackup> mount(
        const std::string& snapshot, const Candidate& candidate, const std::vector<std::string>& connected);
    OpenedBackup use(const ScanBackupRef& backup, const MountedBackup& mounted);
    void unmount(const std::string& mountPoint);
    void leaveLateMount(const std::string& mountPoint);
    void recheckLateMount(const std::string& mountPoint);

    bool isInMountFolder(const std::string& mountPoint) const;
    /// Whether the mount is a backup that the scanner did not mount itself.
    bool isTimeMachines(const MountedSnapshot& mount) const;
    bool isMounted(const std::string& mountPoint) const;
    StillWanted whileTimeMachineMounts(const std::string& device);
    StillWanted whileConnected(const std::string& device) const;

    const Services services_;
    const Limits limits_;
    const std::string mountFolder_; // links resolved

    std::mutex lock_; // held for as long as something is mounted, opened or removed
    std::optional<KnownInfo> destinationInfo_;
    std::optional<BackupDiskLookup> notAttached_;
    std::set<std::string> lateMounts_; // mount points whose mount timed out, and may still appear

    platform::SerialQueue queue_; // the last member: its actions use the others
};

} // namespace corvane
