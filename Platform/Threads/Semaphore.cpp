/*
 * Builds a counting semaphore from a mutex and a condition variable: signals without a waiter are
 * kept in `count_`, and each successful wait takes one. A deadline is a fixed moment, so several
 * waits can share it.
 */
#include "Platform/Threads/Semaphore.h"

#include <algorithm>

namespace platform {

Deadline Deadline::after(double seconds)
{
    constexpr double farAway = 1e9; // seconds; the clock's type would overflow
    return Deadline(Clock::now() + std::chrono::duration_cast<Clock::duration>(
                                       std::chrono::duration<double>(std::clamp(seconds, 0.0, farAway))));
}

double Deadline::remaining() const
{
    return std::max(std::chrono::duration<double>(moment_ - Clock::now()).count(), 0.0);
}

void Semaphore::signal()
{
    const std::lock_guard lock(mutex_);
    ++count_;
    changed_.notify_one();
}

void Semaphore::wait()
{
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return count_ > 0; });
    --count_;
}

bool Semaphore::wait(const Deadline& deadline)
{
    std::unique_lock lock(mutex_);
    // The count is checked once more at the deadline, so an expired one still succeeds if a signal
    // is there.
    if (!changed_.wait_until(lock, deadline.moment(), [this] { return count_ > 0; }))
        return false;
    --count_;
    return true;
}

} // namespace platform
