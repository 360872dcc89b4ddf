#pragma once

#include "Sources/Base/EventRange.h"

#include <vector>

namespace corvane {

/// Set operations on lists of ranges. The input may be any list; the result is sorted, and its ranges are non-empty,
/// disjoint and not adjacent.
std::vector<EventRange> normalizeRanges(std::vector<EventRange> ranges);
std::vector<EventRange> uniteRanges(std::vector<EventRange> a, const std::vector<EventRange>& b);
std::vector<EventRange> intersectRanges(const std::vector<EventRange>& a, const std::vector<EventRange>& b);
/// What is in `a` and not in `b`.
std::vector<EventRange> subtractRanges(const std::vector<EventRange>& a, const std::vector<EventRange>& b);

} // namespace corvane
