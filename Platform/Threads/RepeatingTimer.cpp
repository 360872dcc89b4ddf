/*
 * Chains one-off delayed actions, each run posting the next. The posted action holds the state
 * weakly, so once the timer is destroyed the chain ends at the next firing.
 */
#include "Platform/Threads/RepeatingTimer.h"

#include "Platform/Threads/Task.h"

namespace platform {

struct RepeatingTimer::State {
    Executor& executor;
    double interval;
    double leeway;
    Action action;
};

RepeatingTimer::RepeatingTimer(double interval, double leeway, Action action)
    : state_(std::make_shared<const State>(State{detail::requireExecutor(), interval, leeway, std::move(action)}))
{
    schedule(state_);
}

void RepeatingTimer::schedule(const std::shared_ptr<const State>& state)
{
    const auto fire = [weak = std::weak_ptr(state)] {
        // The strong reference keeps the action alive while it runs, even if it destroys its own
        // timer.
        if (const std::shared_ptr<const State> running = weak.lock()) {
            // Posted before the action runs, so the action's duration adds nothing. With an
            // interval of 300, a run at 310 puts the next at 610.
            schedule(running);
            running->action();
        }
    };
    state->executor.postAfter(state->interval, fire, state->leeway);
}

} // namespace platform
