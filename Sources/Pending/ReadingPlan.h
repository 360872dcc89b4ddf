#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Journal/Store/RecordingState.h"

#include <cstdint>
#include <string>
#include <vector>

namespace corvane {

/// Which events since a backup the journal holds. The lists are sorted and disjoint.
struct ReadingPlan {
    std::vector<EventRange> durable; // recorded and settled
    std::vector<EventRange> live;    // in the segment that is being recorded: it may still turn out to miss something
    std::vector<EventRange> covered; // both
    bool isComplete = false;         // nothing is missing up to now

    friend bool operator==(const ReadingPlan&, const ReadingPlan&) = default;
};

/// For the events of `scope` above the ID `since`.
ReadingPlan planReads(const RecordingState& state, std::uint64_t since, const std::string& scope);

} // namespace corvane
