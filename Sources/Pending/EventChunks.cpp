/*
 * Cuts ranges of event IDs into pieces of at most `width_` IDs, each from the upper end of the
 * last range, which is dropped once used up.
 */
#include "Sources/Pending/EventChunks.h"

#include "Sources/Base/EventRangeSets.h"

#include <algorithm>
#include <utility>

namespace corvane {

// A width of 0 would make `next` give empty pieces without end.
EventChunks::EventChunks(std::vector<EventRange> ranges, std::uint64_t width)
    : rest_(normalizeRanges(std::move(ranges))), width_(std::max<std::uint64_t>(width, 1))
{}

std::optional<EventRange> EventChunks::next()
{
    if (rest_.empty())
        return std::nullopt;
    EventRange& range = rest_.back();
    EventRange chunk = range;
    // With width 4, (0, 10] gives (6, 10], (2, 6] and (0, 2].
    if (range.upperInclusive - range.lowerExclusive > width_)
        chunk.lowerExclusive = range.upperInclusive - width_;
    range.upperInclusive = chunk.lowerExclusive;
    if (range.isEmpty())
        rest_.pop_back();
    return chunk;
}

} // namespace corvane
