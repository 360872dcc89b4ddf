#include "Platform/Threads/SerialQueue.h"

#include "Platform/Threads/ActionQueue.h"
#include "Platform/Threads/Thread.h"

#include <future>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

namespace platform {

struct SerialQueue::State {
    State(std::string label_, Quality quality_) : label(std::move(label_)), quality(quality_) {}

    const std::string label;
    const Quality quality;
    ActionQueue actions;
    std::mutex startLock; // not a once_flag: a start may throw, and not every runtime lets go of the flag then
    bool mayStart = true;
    std::thread thread;
};

SerialQueue::SerialQueue(std::string label, Quality quality)
    : state_(std::make_shared<State>(std::move(label), quality))
{}

SerialQueue::~SerialQueue()
{
    state_->actions.close();
    {
        const std::lock_guard guard(state_->startLock); // waits for a start under way; later posts are refused
        state_->mayStart = false;
    }
    if (state_->thread.joinable())
        state_->thread.join();
}

void SerialQueue::start()
{
    const std::lock_guard guard(state_->startLock);
    if (!state_->mayStart)
        return;
    state_->thread = startThread(state_->label, state_->quality, [this] {
        const Running running(*this);
        while (const std::optional<Action> action = state_->actions.waitAndTake())
            (*action)();
    });
    state_->mayStart = false;
}

void SerialQueue::post(Action action)
{
    start(); // first: if no thread can be had, the action must not stay behind and run later
    state_->actions.add(std::move(action));
}

void SerialQueue::postAfter(double seconds, Action action, double leeway)
{
    if (!(seconds > 0))
        return post(std::move(action));
    start();
    state_->actions.addDelayed(uptime() + seconds, leeway, std::move(action));
}

Executor::Poster SerialQueue::poster()
{
    start(); // a poster alone could not
    return [state = state_](Action action) { return state->actions.add(std::move(action)); };
}

void SerialQueue::run(const Action& action)
{
    const auto task = std::make_shared<std::packaged_task<void()>>(action);
    std::future<void> end = task->get_future();
    post([task] { (*task)(); });
    end.get();
}

const std::string& SerialQueue::label() const { return state_->label; }
Quality SerialQueue::quality() const { return state_->quality; }

} // namespace platform
