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

/// Where a backup lies in the stream of events when its own record doesn't say so: between the samples of the event
/// position that were taken just before and just after its snapshot.
struct BoundaryEstimator {
    static constexpr double maxSampleDistance = 120;  // seconds, on either side
    static constexpr double upperOffset = 5;          // making a snapshot takes a moment
    static constexpr double snapshotLookBack = 43200; // from a backup's date to its snapshot

    /// Completes the backups that have a date but no event ID, as far as the samples in `store` allow. `points` are in
    /// the order of the list, `dates` those of the local snapshots. Without a `storeUUID` nothing can be said. Never
    /// fails.
    static std::vector<BackupPoint> estimate(std::vector<BackupPoint> points, ChangeIndexStore& store,
        const std::vector<platform::Time>& dates, const std::optional<std::string>& storeUUID);

    /// The boundary of a snapshot taken at `anchor`, from samples of this event store.
    static std::optional<ClosedEventRange> bounds(
        platform::Time anchor, const std::vector<BoundarySample>& samples, const std::string& storeUUID);

    /// From the first to the last moment at which a sample helps to place a snapshot of that time.
    static std::pair<platform::Time, platform::Time> sampleWindow(platform::Time time);

    /// Those of `dates` at which the snapshot of a backup may have been taken.
    static std::vector<platform::Time> candidateDates(
        platform::Time backup, std::optional<platform::Time> previousBackup, const std::vector<platform::Time>& dates);
};

} // namespace corvane
