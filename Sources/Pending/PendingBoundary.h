#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Index/BoundarySample.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// The newest backup's boundary. Events up to `low` are in the backup, events above `high` are not, and those in
/// between may or may not be.
struct PendingBoundary {
    std::int64_t backup = 0; // its key
    std::uint64_t low = 0;
    std::uint64_t high = 0; // never below `low`

    PendingBoundary() = default;
    PendingBoundary(std::int64_t key, std::uint64_t lower, std::uint64_t upper)
        : backup(key), low(lower), high(upper < lower ? lower : upper)
    {}

    bool isEstimated() const { return low < high; }
    bool isNear(std::uint64_t eventID) const { return isEstimated() && eventID <= high; }

    /// What the backup itself records; nothing where that is of another event store than the journal's.
    static std::optional<PendingBoundary> forBackupPoint(
        const BackupPoint& point, const std::optional<std::string>& storeUUID);
    /// An estimate from samples that show the backup running.
    static std::optional<PendingBoundary> boundaryRange(
        const std::vector<BoundarySample>& samples, const std::optional<std::string>& storeUUID, std::int64_t backup);

    /// An estimate for a newer backup that has no boundary of its own: from this one to the first sample after that
    /// backup; open where there is none.
    PendingBoundary extendedTo(std::int64_t newerBackup, const std::vector<BoundarySample>& samples,
        const std::optional<std::string>& storeUUID) const;

    friend bool operator==(const PendingBoundary&, const PendingBoundary&) = default;
};

} // namespace corvane
