#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>

namespace corvane {

struct StatTime {
    /// A file time as one count of nanoseconds, kept within 64 bits. `nanoseconds` may be negative or above a second.
    static std::int64_t nanoseconds(std::int64_t seconds, std::int64_t nanoseconds);

    /// The point in time of such a count.
    static platform::Time time(std::int64_t nanoseconds);
};

} // namespace corvane
