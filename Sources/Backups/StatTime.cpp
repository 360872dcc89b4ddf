/*
 * Converts file times to a single count and back to seconds.
 */
#include "Sources/Backups/StatTime.h"

#include <algorithm>
#include <limits>

namespace corvane {

std::int64_t StatTime::nanoseconds(std::int64_t seconds, std::int64_t nanoseconds)
{
    using Limits = std::numeric_limits<std::int64_t>;
    // 128 bits hold the exact value, so seconds beyond about 9.2 billion either way are clamped
    // instead of overflowing.
    const __int128 exact = static_cast<__int128>(seconds) * 1'000'000'000 + nanoseconds;
    return static_cast<std::int64_t>(std::clamp<__int128>(exact, Limits::min(), Limits::max()));
}

platform::Time StatTime::time(std::int64_t nanoseconds)
{
    constexpr std::int64_t second = 1'000'000'000;
    return {static_cast<double>(nanoseconds / second) + static_cast<double>(nanoseconds % second) / second};
}

} // namespace corvane
