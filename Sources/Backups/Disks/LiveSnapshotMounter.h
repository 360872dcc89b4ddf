#pragma once

#include "Sources/Backups/Ports/SnapshotMounting.h"

#include <set>

namespace corvane {

/// Mounts snapshots with the system's tools. Anything but a Time Machine snapshot, and any mount point outside the
/// configured folders, is refused before a tool runs.
class LiveSnapshotMounter final : public SnapshotMounting {
public:
    /// Mount points must lie strictly below `mountRoot` for mounting, and strictly below `unmountRoot` for unmounting.
    LiveSnapshotMounter(const std::string& mountRoot, const std::string& unmountRoot, double timeout);

    std::vector<MountedSnapshot> mountedSnapshots() override;
    bool snapshotExists(const MountedSnapshot& mount) override;
    std::optional<std::string> nameOnDisk(const std::string& snapshot, const std::string& device) override;
    void mount(const std::string& snapshot, const std::string& device, const std::string& mountPoint) override;
    void mount(
        const std::string& snapshot, const std::string& device, const std::string& mountPoint, double timeout) override;
    void unmount(const std::string& mountPoint) override;

    /// The devices of this computer's own system and data volumes.
    static std::set<std::string> ownDisks();
    /// The device of the volume that holds the path; nothing where that isn't a disk's.
    static std::optional<std::string> volumeSource(const std::string& path);

    double timeout; // seconds

private:
    std::string mountRoot_;
    std::string unmountRoot_;
};

} // namespace corvane
