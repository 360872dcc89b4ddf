#pragma once

#include "Sources/Base/EventRange.h"

#include <vector>

namespace corvane {

/// Lists of ranges as sets of event IDs. Any list may be given; a result is in order, and its ranges are neither empty
/// nor do they touch.
std::vector<EventRange> normalizeRanges(std::vector<EventRange> ranges);
std::vector<EventRange> uniteRanges(std::vector<EventRange> a, const std::vector<EventRange>& b);
std::vector<EventRange> intersectRanges(const std::vector<EventRange>& a, const std::vector<EventRange>& b);
/// What is in `a` and not in `b`.
std::vector<EventRange> subtractRanges(const std::vector<EventRange>& a, const std::vector<EventRange>& b);

} // namespace corvane
