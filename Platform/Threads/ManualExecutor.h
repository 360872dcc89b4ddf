#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Executor.h"

#include <memory>

namespace platform {

/// An executor whose time stands still until it is told to move on, for tests of anything with delays:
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
    /// Moves the time on and runs what comes due on the way, each action at its own time.
    void advance(double seconds);

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform
