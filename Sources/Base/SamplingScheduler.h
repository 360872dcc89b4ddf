#pragma once

#include "Platform/Threads/Executor.h"

#include <cstdint>

namespace corvane {

/// How the engine's periodic and delayed work is run.
class SamplingScheduler {
public:
    virtual ~SamplingScheduler() = default;

    /// Runs `work` once, `after` seconds from now (time asleep counts), one at a time with all other work of this
    /// scheduler. Returns at once, from any thread. It can't be cancelled.
    virtual void schedule(double after, platform::Action work) = 0;
};

/// The one that the application uses: work runs on a queue, which outlives the scheduler.
class DispatchSamplingScheduler final : public SamplingScheduler {
public:
    explicit DispatchSamplingScheduler(platform::Executor& queue) : queue_(queue) {}

    void schedule(double after, platform::Action work) override;

    /// By how many milliseconds the work may be late, so that it can share a wake-up with others: a tenth of the delay,
    /// at most 5 s.
    static std::int64_t leeway(double after);

private:
    platform::Executor& queue_;
};

} // namespace corvane
