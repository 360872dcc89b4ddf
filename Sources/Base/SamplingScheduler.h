#pragma once

#include "Platform/Threads/Executor.h"

#include <cstdint>

namespace corvane {

/// How the engine's periodic and delayed work is run.
class SamplingScheduler {
public:
    virtual ~SamplingScheduler() = default;

    /// Runs `work` once, `after` seconds from now (time asleep counts), serialised with all other work of this
    /// scheduler. Thread-safe and non-blocking. The work can't be cancelled.
    virtual void schedule(double after, platform::Action work) = 0;
};

/// The production scheduler: work runs on a queue, which must outlive the scheduler.
class DispatchSamplingScheduler final : public SamplingScheduler {
public:
    explicit DispatchSamplingScheduler(platform::Executor& queue) : queue_(queue) {}

    void schedule(double after, platform::Action work) override;

    /// The timer's leeway in milliseconds, for coalescing wake-ups: a tenth of the delay, at most 5 s.
    static std::int64_t leeway(double after);

private:
    platform::Executor& queue_;
};

} // namespace corvane
