/*
 * Unites and intersects lists of ranges, each in one pass in ascending order. The union sorts its
 * input itself, while the intersection relies on its caller for that.
 */
#include "Sources/Base/EventRangeLists.h"

#include <algorithm>

namespace corvane {

std::vector<EventRange> coalesceRanges(std::vector<EventRange> ranges, const std::vector<EventRange>& others)
{
    ranges.insert(ranges.end(), others.begin(), others.end());
    std::ranges::sort(ranges, {}, &EventRange::lowerExclusive);
    std::vector<EventRange> united;
    for (const EventRange& range : ranges) {
        // Touching ranges join: (0, 5] and (5, 9] become (0, 9]. The maximum is needed where the
        // earlier range reaches further, as (0, 9] does before (2, 4].
        if (united.empty() || range.lowerExclusive > united.back().upperInclusive)
            united.push_back(range);
        else
            united.back().upperInclusive = std::max(united.back().upperInclusive, range.upperInclusive);
    }
    return united;
}

std::vector<EventRange> sharedRanges(const std::vector<EventRange>& ranges, const std::vector<EventRange>& others)
{
    std::vector<EventRange> shared;
    auto range = ranges.begin();
    auto other = others.begin();
    while (range != ranges.end() && other != others.end()) {
        const EventRange both{std::max(range->lowerExclusive, other->lowerExclusive),
            std::min(range->upperInclusive, other->upperInclusive)};
        if (!both.isEmpty())
            shared.push_back(both);
        // The range that ends first can't meet anything later in the other list, so it is the one
        // to leave behind.
        if (range->upperInclusive < other->upperInclusive)
            ++range;
        else
            ++other;
    }
    return shared;
}

} // namespace corvane
