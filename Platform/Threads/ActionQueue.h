#pragma once

#include "Platform/Threads/Alarm.h"
#include "Platform/Threads/Executor.h"

#include <cstddef>
#include <deque>
#include <map>
#include <mutex>
#include <optional>

namespace platform {

/// An executor's queue of immediate and delayed actions. Thread-safe. Times are seconds on a clock of the caller, who
/// supplies the current time; for `waitAndTake` the clock is `uptime`.
class ActionQueue {
public:
    /// False once the queue is closed.
    bool add(Action action);
    bool addDelayed(double due, double leeway, Action action);

    /// The next action that is due, if any.
    std::optional<Action> take(double now);
    /// Waits for the next due action. Nothing when the queue is closed and empty, or `wake` was called. One thread at a
    /// time.
    std::optional<Action> waitAndTake();
    void wake();

    /// How many actions are due.
    std::size_t dueCount(double now);
    /// The latest time for the next call of `take`; nothing without delayed actions.
    std::optional<double> nextLook() const;
    /// The time of the next delayed action.
    std::optional<double> nextDue() const;

    /// Takes no more actions and drops the delayed ones; what is due can still be taken.
    void close();

private:
    struct Delayed {
        double leeway;
        Action action;
    };

    void collectDue(double now);
    std::optional<Action> takeFirst();
    std::optional<double> latestLook() const;
    void endWait();

    mutable std::mutex mutex_;
    std::optional<Alarm> alarm_; // made by the first wait
    bool isWaiting_ = false;
    std::deque<Action> ready_;
    std::multimap<double, Delayed> delayed_; // by the time when they are due; equal times in the order of posting
    bool isClosed_ = false;
    bool isWoken_ = false;
};

} // namespace platform
