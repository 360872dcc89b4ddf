#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/ChangeEvent.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The events between two consecutive backups: those that the newer one picked up.
struct BackupInterval {
    BackupPoint older;
    BackupPoint newer;
    std::uint64_t lowerExclusive = 0;
    std::uint64_t upperInclusive = 0;

    bool contains(std::uint64_t eventID) const { return lowerExclusive < eventID && eventID <= upperInclusive; }

    friend bool operator==(const BackupInterval&, const BackupInterval&) = default;
};

struct BackupIntervals {
    /// The intervals between the points whose last event is known, in rising order. With a store UUID, points of other
    /// event stores are left out; a point that names no store stays.
    static std::vector<BackupInterval> make(
        const std::vector<BackupPoint>& points, const std::optional<std::string>& storeUUID);

    /// The index of the interval that holds the event. `intervals` must be ascending.
    static std::optional<std::size_t> index(const std::vector<BackupInterval>& intervals, std::uint64_t eventID);

    /// Groups the events by the index of their interval, keeping their order. Events in no interval have the key
    /// `nullopt`.
    static std::map<std::optional<std::size_t>, std::vector<ChangeEvent>> group(
        const std::vector<ChangeEvent>& events, const std::vector<BackupInterval>& intervals);
};

} // namespace corvane
