#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The event ID from which the journal must catch up when recording starts, so that the last days' backups can be
/// indexed.
struct RecordingStart {
    struct Point {
        std::uint64_t id = 0;                 // the last event that is not needed
        std::optional<platform::Time> backup; // the backup that has this boundary

        friend bool operator==(const Point&, const Point&) = default;
    };

    /// The oldest known boundary that starts an interval ending within the last `horizon` seconds; at the latest, the
    /// newest backup's boundary. `stored` are the index's backups, whose boundaries may be better known than the
    /// list's.
    static std::optional<Point> decide(std::vector<BackupPoint> listed, const std::vector<BackupPoint>& stored,
        const std::optional<std::string>& liveStoreUUID, platform::Time now, double horizon);
};

} // namespace corvane
