#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Executor.h"

#include <memory>

namespace platform {

/// An executor with a virtual clock, for tests of anything with delays:
///     ManualExecutor executor;
///     Sampler sampler(executor, executor.clock());
///     executor.advance(60);
/// Actions run on the thread that calls `runPending` or `advance`; posts may come from any thread.
class ManualExecutor final : public Executor {
public:
    explicit ManualExecutor(Time start = {1'700'000'000});
    ~ManualExecutor() override;

    void post(Action action) override;
    void postAfter(double seconds, Action action, double leeway = 0) override;
    Poster poster() override;

    Time now() const;
    Clock clock() const;

    /// Runs what is due now, with all that it posts.
    void runPending();
    /// Advances the clock, running each action at the time when it comes due.
    void advance(double seconds);

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform
