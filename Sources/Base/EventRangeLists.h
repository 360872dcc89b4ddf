#pragma once

#include "Sources/Base/EventRange.h"

#include <vector>

namespace corvane {

/// All that either list covers, in order. Ranges that overlap or touch become one. Unlike `uniteRanges`
/// (EventRangeSets.h), this keeps empty ranges.
std::vector<EventRange> coalesceRanges(std::vector<EventRange> ranges, const std::vector<EventRange>& others);

/// What both lists cover. Each is in order, its ranges apart.
std::vector<EventRange> sharedRanges(const std::vector<EventRange>& ranges, const std::vector<EventRange>& others);

} // namespace corvane
