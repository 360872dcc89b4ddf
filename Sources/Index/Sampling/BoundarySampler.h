#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Index/BoundarySampleSink.h"
#include "Sources/Index/Sampling/BackupActivity.h"
#include "Sources/Index/Sampling/EventClock.h"

#include <memory>
#include <optional>
#include <string_view>
#include <utility>

namespace corvane {

/// Samples the event position and chooses the sampling interval: short around a backup's snapshot, long otherwise.
/// Times are in seconds.
struct BoundarySampler {
    static constexpr double afterSnapshotSettle = 15;

    std::shared_ptr<BoundarySampleSink> store;
    std::shared_ptr<const EventClock> clock;
    std::shared_ptr<BackupActivity> activity;
    double idleInterval = 60; // while no backup runs, and after a failure
    double busyInterval = 1;  // while a backup runs, until it is well past its snapshot
    double runningInterval = 10;
    double busyWindow = 180; // minimum time of fast sampling, whatever the backup's phase

    /// Whether Time Machine enters this phase of a backup only after it has taken the snapshot.
    static bool isAfterSnapshot(std::string_view phase);

    struct Outcome {
        bool backupRunning = false;
        bool wrote = false; // false while the event store's UUID is unknown

        friend bool operator==(const Outcome&, const Outcome&) = default;
    };
    /// Throws what the store throws.
    Outcome sample(const platform::Clock& now) const;

    /// For callers that don't track a backup's phases: whether a backup runs, and the seconds to the next sample.
    std::pair<bool, double> sampleAndInterval(const platform::Clock& now) const;

    /// From one sample to the next.
    double nextInterval(bool backupRunning, std::optional<platform::Time> runningSince,
        std::optional<platform::Time> afterSnapshotSince, platform::Time now) const;
};

} // namespace corvane
