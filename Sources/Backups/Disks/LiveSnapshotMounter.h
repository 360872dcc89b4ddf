#pragma once

#include "Sources/Backups/Ports/SnapshotMounting.h"

#include <set>

namespace corvane {

/// Mounts with the system's own tools, and only Time Machine's snapshots at places inside the folders that it was
/// given: everything else is refused before a tool runs.
class LiveSnapshotMounter final : public SnapshotMounting {
public:
    /// Mounts are made inside `mountRoot` and ended inside `unmountRoot`, never at these folders themselves.
    LiveSnapshotMounter(const std::string& mountRoot, const std::string& unmountRoot, double timeout);

    std::vector<MountedSnapshot> mountedSnapshots() override;
    bool snapshotExists(const MountedSnapshot& mount) override;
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
