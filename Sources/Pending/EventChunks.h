#pragma once

#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace corvane {

/// Ranges of event IDs in pieces that are read one after the other, the newest events first.
class EventChunks {
public:
    EventChunks(std::vector<EventRange> ranges, std::uint64_t width);

    std::optional<EventRange> next();
    /// What `next` has not given yet.
    const std::vector<EventRange>& rest() const { return rest_; }

private:
    std::vector<EventRange> rest_;
    std::uint64_t width_;
};

} // namespace corvane
