#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Disks/MountTable.h"
#include "Sources/Scanner/BackupScannerStatus.h"
#include "Sources/Scanner/Disks/BackupDiskLookup.h"
#include "Sources/Scanner/Disks/VolumeProbe.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Diagnostics of the backup disk and the scanner, for a support mail that the user sends. The lines are in English and
/// contain no personal data, disk names or file names.
struct ScanDiagnostics {
    static constexpr const char* heading = "Diagnostics (you can delete this):";

    /// What Time Machine says of its destination's mount point.
    struct StatusMountPoint {
        enum class Kind { failed, reported, timedOut, unreadable, none };

        Kind kind = Kind::none;
        std::int32_t exitCode = 0; // of `failed`
        VolumeProbe volume;        // of `reported`: what is mounted there

        friend bool operator==(const StatusMountPoint&, const StatusMountPoint&) = default;
    };

    struct DiskVolume {
        std::string device; // "/dev/disk4s2"
        std::string fileSystem;

        friend bool operator==(const DiskVolume&, const DiskVolume&) = default;
    };

    std::optional<BackupDiskLookup> lookup; // this and the next two are only absent when gathering took too long
    std::optional<StatusMountPoint> status;
    std::optional<std::vector<DiskVolume>> otherVolumes;
    std::optional<BackupScannerStatus> scan; // absent while the scanner isn't running
    bool timedOut = false;
    platform::Time now;

    /// Blocks for at most `timeLimit` seconds, whatever hangs. Only one gathering runs at a time: concurrent callers
    /// share its result.
    static ScanDiagnostics gather(const std::optional<BackupScannerStatus>& scan, double timeLimit);
    /// Like `gather`, without a time limit.
    static ScanDiagnostics collect(const std::optional<BackupScannerStatus>& scan);

    /// `home`: the user's home folder, which is redacted.
    std::vector<std::string> text(const std::string& home) const;

    /// The message without paths, names of files, or these names of disks and the words in them.
    static std::string redact(
        const std::string& message, const std::string& home, const std::vector<std::string>& names);
    /// "2 min ago"
    static std::string age(platform::Time time, platform::Time now);
    /// Disks that the user has mounted, besides those with this computer's own volumes.
    static std::vector<DiskVolume> otherDiskVolumes(
        const std::vector<MountTable::Entry>& entries, const std::set<std::string>& ownDevices);

    friend bool operator==(const ScanDiagnostics&, const ScanDiagnostics&) = default;
};

} // namespace corvane
