/*
 * Queues actions for the main thread, where either `run` blocks on the queue and runs them, or a
 * driver has `runPending` called. A post goes first into the queue and then to the driver, if
 * there is one, so the action is already there when the driver reacts. Posters share the state
 * with the loop.
 */
#include "Platform/Threads/MainLoop.h"

#include "Platform/Threads/ActionQueue.h"

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <optional>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform {

struct MainLoop::State {
    ActionQueue actions;
    std::mutex mutex;
    Driver driver;

    void drive(double seconds)
    {
        Driver current;
        {
            const std::lock_guard lock(mutex);
            current = driver;
        }
        // A copy is called outside the lock, so that a driver may itself post or be replaced
        // without a deadlock.
        if (current)
            current(std::max(seconds, 0.0));
    }

    bool post(Action action)
    {
        actions.add(std::move(action));
        drive(0);
        return true;
    }
};

MainLoop::MainLoop() : state_(std::make_shared<State>()) {}

MainLoop& MainLoop::shared()
{
    static MainLoop& loop = *new MainLoop; // never destroyed: threads may post until the very end
    return loop;
}

void MainLoop::post(Action action) { state_->post(std::move(action)); }

void MainLoop::postAfter(double seconds, Action action, double leeway)
{
    // Written this way, the test also sends NaN down the immediate path.
    if (!(seconds > 0)) {
        post(std::move(action));
        return;
    }
    state_->actions.addDelayed(uptime() + seconds, leeway, std::move(action));
    state_->drive(seconds);
}

Executor::Poster MainLoop::poster()
{
    return [state = state_](Action action) { return state->post(std::move(action)); };
}

void MainLoop::run()
{
    const Running running(*this);
    // `quit` ends this even while actions are ready; they stay queued for the next run.
    while (const std::optional<Action> action = state_->actions.waitAndTake())
        (*action)();
}

void MainLoop::quit() { state_->actions.wake(); }

void MainLoop::runPending()
{
    const Running running(*this);
    // What these post comes with the next call, so that the toolkit's own events get their turn.
    for (std::size_t count = state_->actions.dueCount(uptime()); count > 0; --count) {
        const std::optional<Action> action = state_->actions.take(uptime());
        if (!action)
            break; // a loop inside an action took the rest
        (*action)();
    }
    // Asks for the latest time that the leeways allow, so one call can serve several delayed
    // actions.
    if (const std::optional<double> look = state_->actions.nextLook())
        state_->drive(*look - uptime());
}

void MainLoop::setDriver(Driver driver)
{
    {
        const std::lock_guard lock(state_->mutex);
        state_->driver = std::move(driver);
    }
    state_->drive(0); // for what was posted before
}

// On Linux the main thread's id equals the process id.
bool MainLoop::isCurrent() const { return gettid() == getpid(); }

} // namespace platform
