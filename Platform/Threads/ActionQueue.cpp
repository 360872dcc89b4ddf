#include "Platform/Threads/ActionQueue.h"

#include "Platform/Foundation/Time.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

namespace platform {

namespace {

/// Farther off than this, a wait is split: the clock's type would overflow.
constexpr double longestWait = 86400;

std::chrono::system_clock::time_point pointInTime(double seconds)
{
    return std::chrono::system_clock::time_point(std::chrono::duration_cast<std::chrono::system_clock::duration>(
        std::chrono::duration<double>(std::min(seconds, Time::now().seconds + longestWait))));
}

} // namespace

bool ActionQueue::add(Action action)
{
    const std::lock_guard lock(mutex_);
    if (isClosed_)
        return false;
    ready_.push_back(std::move(action));
    changed_.notify_one();
    return true;
}

bool ActionQueue::addDelayed(double due, double leeway, Action action)
{
    const std::lock_guard lock(mutex_);
    if (isClosed_)
        return false;
    delayed_.emplace(due, Delayed{std::max(leeway, 0.0), std::move(action)});
    changed_.notify_one();
    return true;
}

std::optional<Action> ActionQueue::take(double now)
{
    const std::lock_guard lock(mutex_);
    collectDue(now);
    return takeFirst();
}

std::optional<Action> ActionQueue::waitAndTake()
{
    std::unique_lock lock(mutex_);
    for (;;) {
        if (std::exchange(isWoken_, false))
            return std::nullopt;
        collectDue(Time::now().seconds);
        if (!ready_.empty() || isClosed_)
            return takeFirst();
        if (const std::optional<double> look = latestLook())
            changed_.wait_until(lock, pointInTime(*look));
        else
            changed_.wait(lock);
    }
}

void ActionQueue::wake()
{
    const std::lock_guard lock(mutex_);
    isWoken_ = true;
    changed_.notify_all();
}

std::size_t ActionQueue::dueCount(double now)
{
    const std::lock_guard lock(mutex_);
    collectDue(now);
    return ready_.size();
}

std::optional<double> ActionQueue::nextLook() const
{
    const std::lock_guard lock(mutex_);
    return latestLook();
}

std::optional<double> ActionQueue::nextDue() const
{
    const std::lock_guard lock(mutex_);
    return delayed_.empty() ? std::nullopt : std::optional(delayed_.begin()->first);
}

void ActionQueue::close()
{
    std::multimap<double, Delayed> dropped; // their captures may do anything when they go: not under the lock
    const std::lock_guard lock(mutex_);
    isClosed_ = true;
    dropped.swap(delayed_);
    changed_.notify_all();
}

void ActionQueue::collectDue(double now)
{
    const auto end = delayed_.upper_bound(now);
    for (auto delayed = delayed_.begin(); delayed != end; ++delayed)
        ready_.push_back(std::move(delayed->second.action));
    delayed_.erase(delayed_.begin(), end);
}

std::optional<Action> ActionQueue::takeFirst()
{
    if (ready_.empty())
        return std::nullopt;
    Action action = std::move(ready_.front());
    ready_.pop_front();
    return action;
}

std::optional<double> ActionQueue::latestLook() const
{
    std::optional<double> look;
    for (const auto& [due, delayed] : delayed_) {
        if (look && due >= *look)
            break;
        look = look ? std::min(*look, due + delayed.leeway) : due + delayed.leeway;
    }
    return look;
}

} // namespace platform
