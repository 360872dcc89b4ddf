/*
 * Runs queued actions against a clock that moves only in `advance`, so delays take no real time.
 * The queue and the clock sit in a state shared with posters and clocks, which may outlive the
 * executor.
 */
#include "Platform/Threads/ManualExecutor.h"

#include "Platform/Threads/ActionQueue.h"

#include <atomic>
#include <optional>
#include <utility>

namespace platform {

struct ManualExecutor::State {
    ActionQueue actions;
    std::atomic<double> now;
};

ManualExecutor::ManualExecutor(Time start) : state_(std::make_shared<State>()) { state_->now = start.seconds; }

ManualExecutor::~ManualExecutor()
{
    // Closed first, so that surviving posters return false and nothing that a dropped action's
    // destructor posts is queued.
    state_->actions.close();
    while (state_->actions.take(state_->now)) { // dropped: they may hold posters, and with them the state
    }
}

void ManualExecutor::post(Action action) { state_->actions.add(std::move(action)); }

void ManualExecutor::postAfter(double seconds, Action action, double leeway)
{
    if (!(seconds > 0))
        post(std::move(action));
    else
        state_->actions.addDelayed(state_->now + seconds, leeway, std::move(action));
}

Executor::Poster ManualExecutor::poster()
{
    return [state = state_](Action action) { return state->actions.add(std::move(action)); };
}

Time ManualExecutor::now() const { return {state_->now}; }

Clock ManualExecutor::clock() const
{
    return [state = state_] { return Time{state->now}; };
}

void ManualExecutor::runPending()
{
    const Running running(*this);
    while (const std::optional<Action> action = state_->actions.take(state_->now))
        (*action)();
}

void ManualExecutor::advance(double seconds)
{
    const double end = state_->now + seconds;
    runPending();
    // The next due time is read anew after each step, so actions posted on the way run too. One
    // that reposts itself every 10 seconds runs at 10 and 20 in `advance(25)` from 0, and the
    // clock ends at 25.
    for (std::optional<double> due = state_->actions.nextDue(); due && *due <= end; due = state_->actions.nextDue()) {
        state_->now = *due;
        runPending();
    }
    state_->now = end;
}

} // namespace platform
