#pragma once

#include <cmath>
#include <compare>
#include <cstdint>
#include <functional>

namespace platform {

/// Lengths of time in seconds, without regard to the calendar.
namespace durations {
inline constexpr double minute = 60;
inline constexpr double hour = 60 * minute;
inline constexpr double day = 24 * hour;
inline constexpr double week = 7 * day;
} // namespace durations

/// A point in time: seconds since 1970, on the wall clock.
struct Time {
    double seconds = 0;

    static Time now();

    /// Earlier than any real time: the start of the year 1.
    static constexpr Time distantPast();

    /// The whole second at or before this time, kept within 64 bits.
    std::int64_t floorSeconds() const
    {
        const double floor = std::floor(seconds);
        if (!(floor > -9.2e18))
            return floor < 0 ? INT64_MIN : 0;
        return floor < 9.2e18 ? static_cast<std::int64_t>(floor) : INT64_MAX;
    }

    friend auto operator<=>(const Time&, const Time&) = default;
    friend Time operator+(Time time, double interval) { return {time.seconds + interval}; }
    friend Time operator-(Time time, double interval) { return {time.seconds - interval}; }
    friend double operator-(Time later, Time earlier) { return later.seconds - earlier.seconds; }
};

constexpr Time Time::distantPast() { return {-62'135'769'600}; }

/// Where a component reads the time, so that tests can give it another clock.
using Clock = std::function<Time()>;

} // namespace platform
