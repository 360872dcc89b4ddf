#pragma once

#include "Platform/Threads/Executor.h"

#include <memory>

namespace platform {

/// Runs an action periodically until the timer is destroyed or replaced, which the action itself may do. It runs on the
/// executor that made it (on the main thread: the main loop) and must be used only there.
///     timer_ = RepeatingTimer(300, 30, [this] { refresh(); });
///     timer_ = {};
class RepeatingTimer {
public:
    /// A timer that doesn't run.
    RepeatingTimer() = default;
    /// The first run comes after `interval`. Each run may be `leeway` seconds late, so that timers share wake-ups.
    RepeatingTimer(double interval, double leeway, Action action);
    RepeatingTimer(RepeatingTimer&&) = default;
    RepeatingTimer& operator=(RepeatingTimer&&) = default;

    explicit operator bool() const { return state_ != nullptr; }

private:
    struct State;
    static void schedule(const std::shared_ptr<const State>& state);

    std::shared_ptr<const State> state_;
};

} // namespace platform
