#pragma once

#include <compare>
#include <cstdint>
#include <string>

namespace corvane {

/// Event IDs above `lowerExclusive`, up to `upperInclusive`; empty where the bounds are equal or crossed.
struct EventRange {
    std::uint64_t lowerExclusive = 0;
    std::uint64_t upperInclusive = 0;

    bool isEmpty() const { return lowerExclusive >= upperInclusive; }
    bool contains(std::uint64_t eventID) const { return lowerExclusive < eventID && eventID <= upperInclusive; }
    /// "(12, 40]"
    std::string description() const
    {
        return "(" + std::to_string(lowerExclusive) + ", " + std::to_string(upperInclusive) + "]";
    }

    friend auto operator<=>(const EventRange&, const EventRange&) = default;
};

/// Event IDs from `lower` to `upper`, both included.
struct ClosedEventRange {
    std::uint64_t lower = 0;
    std::uint64_t upper = 0;

    bool contains(std::uint64_t eventID) const { return lower <= eventID && eventID <= upper; }

    friend auto operator<=>(const ClosedEventRange&, const ClosedEventRange&) = default;
};

} // namespace corvane
