#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Disks/MountTable.h"
#include "Sources/Backups/TimeMachine/TMDestinationInfo.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Scanner/Disks/VolumeProbe.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The result of one search for the backup disk, with the reason why it can or can't be used. Its texts are for the log
/// and for diagnostics: in English, and without the user's names.
struct BackupDiskLookup {
    /// A destination of Time Machine's.
    struct Destination {
        enum class Kind { local, network, other, unknown };
        friend constexpr auto caseNames(Kind)
        {
            return std::to_array<std::string_view>({"local", "network", "other", "unknown"});
        }

        std::optional<std::string> id;
        Kind kind = Kind::unknown;
        bool hasMountPoint = false;
        std::optional<VolumeProbe> volume; // absent if not probed

        friend bool operator==(const Destination&, const Destination&) = default;
    };

    /// What Time Machine said of its destinations.
    struct Info {
        enum class Kind {
            read,
            failed,
            notAsked, // a network destination: asking could attach it
            timedOut,
            unreadable,
        };

        Kind kind = Kind::read;
        std::vector<Destination> destinations; // of `read`
        std::int32_t exitCode = 0;             // of `failed`

        /// The devices behind the destinations that are mounted.
        std::vector<std::string> mountedSources() const;

        friend bool operator==(const Info&, const Info&) = default;
    };

    struct Reason {
        enum class Kind {
            found,
            destinationInfoFailed,
            notAPFS,
            ownDevice,
            deviceNodeMissing,
            networkDestination,
            destinationInfoTimedOut,
            destinationInfoUnreadable,
            noDestinations,
            noMountPoint,
            notMounted,
            notADisk,
        };

        Kind kind = Kind::noDestinations;
        std::string detail = "";   // the device as it is shown, or the file system
        std::int32_t exitCode = 0; // of `destinationInfoFailed`

        std::string text() const;

        friend bool operator==(const Reason&, const Reason&) = default;
    };

    Info info;
    std::set<std::string> ownDevices;   // this computer's own
    std::set<std::string> presentNodes; // those of the destinations' devices that exist
    std::int64_t backupMounts = 0;      // backups mounted by other programs
    std::int64_t backupMountsOnOwnDevices = 0;
    std::int64_t sessionDevices = 0; // that a scan of the user's has connected
    std::optional<double> cacheAge;  // seconds, if `info` is cached
    platform::Time at;

    /// Asks Time Machine for at most 4 s.
    static Info readDestinationInfo(const std::vector<MountTable::Entry>& entries);
    using Destinations = std::function<std::vector<TMDestinationInfo>()>; // throws the errors of `TMUtil::run`
    using Probe = std::function<VolumeProbe(const std::string& mountPoint)>;
    static Info readDestinationInfo(const Destinations& destinations, const Probe& probe);

    /// The most informative reason; a found disk takes precedence over all others.
    Reason evaluate() const;
    std::string reasonText() const { return evaluate().text(); }
    /// The destination that decided `evaluate`.
    std::optional<Destination> decidingDestination() const;
    /// One line.
    std::string summary() const;
    /// Deduplicates log lines: lookups with equal keys are logged once.
    std::string changeKey() const;
    /// The devices on which backups may be.
    std::vector<std::string> volumeDevices() const;
    /// Whether the destination's volume is mounted, usable or not. Never true of network destinations.
    bool hasMountedVolume(const std::optional<std::string>& destinationID) const;

    friend bool operator==(const BackupDiskLookup&, const BackupDiskLookup&) = default;

private:
    Reason reason(const Destination& destination) const;
};

/// Whether the text has other characters than a–z, 0–9, "_" and "-".
bool containsNonPlainCharacter(std::string_view text);
/// A device or file system in a form that is safe to share: without the names of snapshots, shares and disks.
std::string displayedDevice(const std::string& device);
std::string displayedFileSystem(const std::string& type);
/// "disk5" for "/dev/disk5s2"; nothing for what isn't a disk's.
std::optional<std::string> wholeDiskName(std::string_view device);

} // namespace corvane
