#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// From where on the journal must know the past when recording starts, so that the backups of the last days can be
/// indexed.
struct RecordingStart {
    struct Point {
        std::uint64_t id = 0;                 // the last event that is not needed
        std::optional<platform::Time> backup; // whose boundary that is

        friend bool operator==(const Point&, const Point&) = default;
    };

    /// The oldest known boundary at which an interval between backups begins that ends within the last `horizon`
    /// seconds; at least that of the newest backup. `stored` are the backups that the index remembers, perhaps better
    /// than the list does.
    static std::optional<Point> decide(std::vector<BackupPoint> listed, const std::vector<BackupPoint>& stored,
        const std::optional<std::string>& liveStoreUUID, platform::Time now, double horizon);
};

} // namespace corvane
