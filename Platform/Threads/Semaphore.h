#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace platform {

/// A deadline on the monotonic clock, unaffected by changes of the wall clock.
class Deadline {
public:
    using Clock = std::chrono::steady_clock;

    static Deadline after(double seconds);

    bool hasPassed() const { return Clock::now() >= moment_; }
    /// Seconds left; 0 when it has passed.
    double remaining() const;
    Clock::time_point moment() const { return moment_; }

private:
    explicit Deadline(Clock::time_point moment) : moment_(moment) {}
    Clock::time_point moment_;
};

class Semaphore {
public:
    explicit Semaphore(std::int64_t count = 0) : count_(count) {}

    void signal();
    void wait();
    /// False when the deadline passed first.
    bool wait(const Deadline& deadline);

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::int64_t count_;
};

} // namespace platform
