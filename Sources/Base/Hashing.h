#pragma once

#include <cstddef>
#include <functional>

namespace corvane {

/// One hash of several values, for `std::hash` of records.
template <class... Values>
std::size_t hashOf(const Values&... values)
{
    std::size_t hash = 0;
    ((hash = (hash ^ std::hash<Values>()(values)) * 0x9E3779B97F4A7C15u, hash ^= hash >> 32), ...);
    return hash;
}

} // namespace corvane
