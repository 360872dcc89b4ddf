/*
 * Wraps a one-shot timerfd on the boot-time clock, the same that `uptime` reads. Nothing here
 * reads the descriptor, so once rung it stays readable, and `wait` returns at once until `set` or
 * `turnOff` changes the timer.
 */
#include "Platform/Threads/Alarm.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <ctime>
#include <poll.h>
#include <sys/timerfd.h>

namespace platform {

double uptime()
{
    timespec now{};
    ::clock_gettime(CLOCK_BOOTTIME, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

Alarm::Alarm() : timer_(::timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC | TFD_NONBLOCK)) {}

void Alarm::set(double seconds) const
{
    constexpr std::int64_t second = 1'000'000'000;
    constexpr double mostSeconds = 1e9;
    // 0 would turn it off.
    const auto wait = static_cast<std::int64_t>(std::ceil(std::clamp(seconds * second, 1.0, mostSeconds * second)));
    // The count was rounded up so as not to ring early: 2.5 seconds become 2 s and 500,000,000 ns.
    // The upper limit keeps it within 64 bits.
    const itimerspec time{{}, {wait / second, wait % second}};
    ::timerfd_settime(timer_.get(), 0, &time, nullptr);
}

void Alarm::turnOff() const
{
    const itimerspec never{};
    ::timerfd_settime(timer_.get(), 0, &never, nullptr);
}

void Alarm::wait() const
{
    constexpr int pauseWithoutTimer = 100; // milliseconds
    // `poll` ignores a negative descriptor, so without a timer this is a plain pause.
    pollfd entry{timer_.get(), POLLIN, 0};
    ::poll(&entry, 1, timer_ ? -1 : pauseWithoutTimer);
}

} // namespace platform
