/*
 * Builds set operations from the list functions by normalising the operands first, so that the
 * sorted, disjoint input which `sharedRanges` needs is ensured here.
 */
#include "Sources/Base/EventRangeSets.h"

#include "Sources/Base/EventRangeLists.h"

#include <utility>

namespace corvane {

std::vector<EventRange> normalizeRanges(std::vector<EventRange> ranges)
{
    // Must precede the merge, which would keep a lone (5, 5] as a range of its own.
    std::erase_if(ranges, [](const EventRange& range) { return range.isEmpty(); });
    return coalesceRanges(std::move(ranges), {});
}

std::vector<EventRange> uniteRanges(std::vector<EventRange> a, const std::vector<EventRange>& b)
{
    a.insert(a.end(), b.begin(), b.end());
    return normalizeRanges(std::move(a));
}

std::vector<EventRange> intersectRanges(const std::vector<EventRange>& a, const std::vector<EventRange>& b)
{
    return sharedRanges(normalizeRanges(a), normalizeRanges(b));
}

std::vector<EventRange> subtractRanges(const std::vector<EventRange>& a, const std::vector<EventRange>& b)
{
    std::vector<EventRange> rest = normalizeRanges(a);
    // Each pass cuts from what the last one left. `subtractRange` keeps the order, so the rest
    // stays sorted.
    for (const EventRange& range : normalizeRanges(b))
        rest = subtractRange(rest, range);
    return rest;
}

} // namespace corvane
