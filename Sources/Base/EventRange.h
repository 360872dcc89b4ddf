#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <string>
#include <vector>

namespace corvane {

/// The event IDs above `lowerExclusive` up to `upperInclusive`.
struct EventRange {
    /// The upper bound of an open-ended range.
    static constexpr std::uint64_t open = std::numeric_limits<std::uint64_t>::max();

    std::uint64_t lowerExclusive = 0;
    std::uint64_t upperInclusive = 0;

    bool isEmpty() const { return lowerExclusive >= upperInclusive; }
    bool contains(std::uint64_t id) const { return lowerExclusive < id && id <= upperInclusive; }
    bool overlaps(const EventRange& other) const
    {
        return other.lowerExclusive < upperInclusive && lowerExclusive < other.upperInclusive;
    }
    /// "(10, 20]"
    std::string description() const;

    friend bool operator==(const EventRange&, const EventRange&) = default;
};

/// The event IDs from `lower` to `upper`, both included.
struct ClosedEventRange {
    std::uint64_t lower = 0;
    std::uint64_t upper = 0;

    bool contains(std::uint64_t id) const { return lower <= id && id <= upper; }

    friend bool operator==(const ClosedEventRange&, const ClosedEventRange&) = default;
};

/// An event ID as a bound in an SQL query. SQLite's integers are signed, so larger IDs are clamped to the maximum.
inline std::int64_t storedBound(std::uint64_t id)
{
    return static_cast<std::int64_t>(std::min<std::uint64_t>(id, std::numeric_limits<std::int64_t>::max()));
}

/// `ranges` minus `removed`; a range that contains `removed` is split in two. The order is kept, and nothing is merged.
std::vector<EventRange> subtractRange(const std::vector<EventRange>& ranges, const EventRange& removed);

} // namespace corvane

template <>
struct std::hash<corvane::EventRange> {
    std::size_t operator()(const corvane::EventRange& range) const noexcept
    {
        return std::hash<std::uint64_t>()(range.lowerExclusive * 31 + range.upperInclusive);
    }
};
