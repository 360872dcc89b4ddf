/*
 * Delayed actions wait in a map sorted by due time and move behind the immediate ones in `ready_`
 * once a caller's time reaches them. One mutex guards the state, and the private helpers expect it
 * to be held. A thread in `waitAndTake` sleeps on the alarm without the lock; `add`, `addDelayed`,
 * `wake` and `close` ring it through `endWait`.
 */
#include "Platform/Threads/ActionQueue.h"

#include <algorithm>
#include <utility>

namespace platform {

bool ActionQueue::add(Action action)
{
    const std::lock_guard lock(mutex_);
    if (isClosed_)
        return false;
    ready_.push_back(std::move(action));
    endWait();
    return true;
}

bool ActionQueue::addDelayed(double due, double leeway, Action action)
{
    const std::lock_guard lock(mutex_);
    if (isClosed_)
        return false;
    delayed_.emplace(due, Delayed{std::max(leeway, 0.0), std::move(action)});
    endWait();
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
    // The body's lock is released before the loop's step waits, so others can post meanwhile. An
    // alarm rung between the two stays rung, so no post is missed.
    for (;; alarm_->wait()) {
        const std::lock_guard lock(mutex_);
        // A wake goes before actions that are ready, which stay queued for the next call. If
        // nobody waits, it ends the next call at once.
        if (std::exchange(isWoken_, false))
            return std::nullopt;
        const double now = uptime();
        collectDue(now);
        if (!ready_.empty() || isClosed_)
            return takeFirst();
        if (!alarm_)
            alarm_.emplace();
        if (const std::optional<double> look = latestLook())
            alarm_->set(*look - now);
        else
            alarm_->turnOff();
        isWaiting_ = true;
    }
}

/// The caller holds the lock.
void ActionQueue::endWait()
{
    // The flag is set only after the alarm was made, and clearing it lets a burst of posts ring
    // just once.
    if (std::exchange(isWaiting_, false))
        alarm_->set(0);
}

void ActionQueue::wake()
{
    const std::lock_guard lock(mutex_);
    isWoken_ = true;
    endWait();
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
    endWait();
}

void ActionQueue::collectDue(double now)
{
    // Includes actions due exactly at `now`.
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
        // With one action due at 10, leeway 5, and one at 12, leeway 1, the look falls from 15 to
        // 13. One due at 20 can't lower it, as leeway is never negative, so the scan ends.
        if (look && due >= *look)
            break;
        look = look ? std::min(*look, due + delayed.leeway) : due + delayed.leeway;
    }
    return look;
}

} // namespace platform
