#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TimeMachine/TMStatus.h"
#include "Sources/Health/BackupStall.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// Detects a stalled backup from successive statuses. Time without progress counts only between statuses that follow
/// each other closely, so that sleep doesn't look like a stall.
class BackupProgressTracker {
public:
    /// In seconds.
    struct Thresholds {
        double copying = 7200;      // without progress while copying: a stall
        double otherPhases = 21600; // the limit in all other phases
        double maxGap = 600;        // between two statuses, and from the last one to a verdict

        friend bool operator==(const Thresholds&, const Thresholds&) = default;
    };

    /// The fields of a status that don't change while a backup is stalled.
    struct Fingerprint {
        std::optional<std::string> phase;
        std::optional<std::string> destinationID;
        std::optional<double> percent;
        std::optional<std::int64_t> bytes;
        std::optional<std::int64_t> files;

        friend bool operator==(const Fingerprint&, const Fingerprint&) = default;
    };

    BackupProgressTracker() = default;
    explicit BackupProgressTracker(const Thresholds& thresholds) : thresholds_(thresholds) {}

    /// Statuses come in the order in which they were read.
    void observe(const TMStatus& status, platform::Time readAt);

    /// Nothing while the backup makes progress, or while too little is known.
    std::optional<BackupStall> stall(platform::Time now) const;

    friend bool operator==(const BackupProgressTracker&, const BackupProgressTracker&) = default;

private:
    Thresholds thresholds_;
    std::optional<Fingerprint> current_; // nothing: no backup runs
    platform::Time changedAt_;           // these three belong to `current_`
    double unchangedFor_ = 0;
    platform::Time lastSeen_;
};

} // namespace corvane
