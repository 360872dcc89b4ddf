#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Base/JournalCoverage.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A consistent snapshot of what the journal knows about its recording.
struct RecordingState {
    std::optional<std::string> storeUUID; // the event store that is recorded now
    std::vector<JournalCoverage> coverage;
    std::vector<EventRange> holes; // what the event service lost for good; an open one ends at `EventRange::open`
    std::vector<EventRange> gaps;  // what the recorder still has to fill from the history
    std::optional<std::uint64_t> openSegment; // where the running recording began
    std::uint64_t lastEventID = 0;            // the current event store's; 0: none
    bool liveDropped = false;                 // the running recording has lost events

    friend bool operator==(const RecordingState&, const RecordingState&) = default;
};

} // namespace corvane
