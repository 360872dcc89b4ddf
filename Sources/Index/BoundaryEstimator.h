#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Index/BoundarySample.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

class ChangeIndexStore;

/// Estimates the boundary of a backup that doesn't record one: it lies between the samples of the event position taken
/// just before and just after the backup's snapshot.
struct BoundaryEstimator {
    static constexpr double maxSampleDistance = 120;  // seconds, on either side
    static constexpr double upperOffset = 5;          // making a snapshot takes a moment
    static constexpr double snapshotLookBack = 43200; // from a backup's date to its snapshot

    /// Adds estimates to the backups that have a date but no event ID, as far as the samples in `store` allow. `points`
    /// are in the order of the list, `dates` those of the local snapshots. Without a `storeUUID` nothing is estimated.
    /// Never fails.
    static std::vector<BackupPoint> estimate(std::vector<BackupPoint> points, ChangeIndexStore& store,
        const std::vector<platform::Time>& dates, const std::optional<std::string>& storeUUID);

    /// The boundary of a snapshot taken at `anchor`, from samples of this event store.
    static std::optional<ClosedEventRange> bounds(
        platform::Time anchor, const std::vector<BoundarySample>& samples, const std::string& storeUUID);

    /// The period whose samples can help to place a snapshot taken at `time`.
    static std::pair<platform::Time, platform::Time> sampleWindow(platform::Time time);

    /// The subset of `dates` at which a backup's snapshot may have been taken.
    static std::vector<platform::Time> candidateDates(
        platform::Time backup, std::optional<platform::Time> previousBackup, const std::vector<platform::Time>& dates);
};

} // namespace corvane
