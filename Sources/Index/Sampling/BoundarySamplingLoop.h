#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Services/ProcessActivity.h"
#include "Sources/Base/SamplingScheduler.h"
#include "Sources/Index/Sampling/BoundarySampler.h"
#include "Sources/Index/Store/SamplePruning.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace corvane {

/// Samples the event position from its start to its stop, faster during Time Machine's backups, and prunes old samples
/// while no backup runs. Owned by a shared pointer, since scheduled work holds it weakly.
class BoundarySamplingLoop : public std::enable_shared_from_this<BoundarySamplingLoop> {
public:
    struct State {
        std::int64_t steps = 0;
        std::int64_t samplesWritten = 0;
        std::optional<platform::Time> lastStep;
        bool backupRunning = false;
        std::optional<platform::Time> runningSince; // of the running backup, as its destination
        std::optional<platform::Time> afterSnapshotSince;
        std::optional<std::string> destinationID;
        bool noStoreUUID = false; // the last step could not tell the event store, and wrote nothing
        std::int64_t consecutiveErrors = 0;
        std::optional<std::string> lastError; // none after a step that went well
        std::optional<platform::Time> lastPrune;
        std::optional<std::string> lastPruneError;
        std::int64_t samplesPruned = 0;

        friend bool operator==(const State&, const State&) = default;
    };
    /// `isRepeat`: the step before failed for the same reason. Called on the scheduler's queue.
    using ErrorHandler = std::function<void(const std::exception& error, bool isRepeat)>;

    /// Without `pruning` samples are kept for ever. `preventsAppNap`: samples are taken in time also while the program
    /// is in the background.
    BoundarySamplingLoop(BoundarySampler sampler, std::shared_ptr<SamplingScheduler> scheduler, platform::Clock now,
        std::optional<SamplePruning> pruning, bool preventsAppNap, ErrorHandler onError);

    /// The first sample is taken at once. A loop starts once, and never after its stop.
    void start();
    /// A running step finishes; no further step begins.
    void stop();

    State state() const;

private:
    void schedule(double after);
    double step();
    double noteSample(
        const BoundarySampler::Outcome& outcome, const std::optional<TMStatus>& status, platform::Time at);
    bool noteFailure(const std::string& text);
    void pruneIfDue(platform::Time at);

    const BoundarySampler sampler_;
    const std::shared_ptr<SamplingScheduler> scheduler_;
    const platform::Clock now_;
    const std::optional<SamplePruning> pruning_;
    const bool preventsAppNap_;
    const ErrorHandler onError_;

    mutable std::mutex lock_; // guards all below
    State state_;
    bool isStarted_ = false;
    bool isStopped_ = false;
    std::optional<platform::ProcessActivity> activity_; // from the start to the stop
};

} // namespace corvane
