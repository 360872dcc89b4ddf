#pragma once

#include "Sources/Backups/Disks/MountTable.h"

#include <string>
#include <vector>

namespace corvane {

/// What is mounted at a mount point.
struct VolumeProbe {
    enum class Source {
        disk,
        snapshot,
        other, // a network share, for example
    };

    bool isMounted = false; // else all below is empty
    std::string fileSystem; // "apfs"
    Source source = Source::other;
    std::string device; // of a disk, or the one that a snapshot belongs to: "/dev/disk5s2"

    /// `entries`: the mount table, in its order.
    static VolumeProbe lookUp(const std::string& mountPoint, const std::vector<MountTable::Entry>& entries);

    /// Whether it is known from which device the volume comes.
    bool hasDevice() const { return isMounted && source != Source::other; }

    friend bool operator==(const VolumeProbe&, const VolumeProbe&) = default;
};

/// Normalises a mount point for comparison.
std::string normalizedMountPath(std::string path);

} // namespace corvane
