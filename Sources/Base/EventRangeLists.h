#pragma once

#include "Sources/Base/EventRange.h"

#include <vector>

namespace corvane {

/// The union of both lists, sorted. Ranges that overlap or touch become one. Unlike `uniteRanges` (EventRangeSets.h),
/// this keeps empty ranges.
std::vector<EventRange> coalesceRanges(std::vector<EventRange> ranges, const std::vector<EventRange>& others);

/// The intersection of two lists, each of which must be sorted and disjoint.
std::vector<EventRange> sharedRanges(const std::vector<EventRange>& ranges, const std::vector<EventRange>& others);

} // namespace corvane
