/*
 * Prints a range in its half-open notation and cuts one range out of a list, leaving up to two
 * pieces of each range it meets.
 */
#include "Sources/Base/EventRange.h"

#include "Platform/Foundation/Text.h"

namespace corvane {

std::string EventRange::description() const { return platform::concat("(", lowerExclusive, ", ", upperInclusive, "]"); }

std::vector<EventRange> subtractRange(const std::vector<EventRange>& ranges, const EventRange& removed)
{
    std::vector<EventRange> left;
    for (const EventRange& range : ranges) {
        if (!range.overlaps(removed)) {
            left.push_back(range);
            continue;
        }
        // (10, 20] minus (12, 15] leaves (10, 12] and (15, 20]: 12 stays, since lower bounds are
        // exclusive.
        if (range.lowerExclusive < removed.lowerExclusive)
            left.push_back({range.lowerExclusive, removed.lowerExclusive});
        if (removed.upperInclusive < range.upperInclusive)
            left.push_back({removed.upperInclusive, range.upperInclusive});
    }
    return left;
}

} // namespace corvane
