#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Journal/Recording/FSEventRecorder.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What became of a gap in the journal's coverage after its events were replayed from the event service's history.
struct GapFill {
    enum class Outcome {
        covered, // all of it
        partial, // covered only above `from`, where the history begins
        upTo,    // covered only above `from` up to `last`
        failed,  // nothing is covered
    };

    Outcome outcome = Outcome::failed;
    std::uint64_t from = 0;
    std::uint64_t last = 0;
    std::string why; // `upTo`, `failed`

    friend bool operator==(const GapFill&, const GapFill&) = default;
};

struct GapFillReport {
    GapFill fill;
    std::int64_t drops = 0;
    std::optional<std::uint64_t> lowestDrop;
    std::uint64_t liveHead = 0;     // the newest event when the replay began
    bool brokeInHistory = false;    // the history has a drop marker in the gap
    std::optional<EventRange> hole; // permanently lost, and now recorded as a hole

    friend bool operator==(const GapFillReport&, const GapFillReport&) = default;
};

/// The callbacks through which a gap fill reads the history and writes the journal. All but the first two may throw.
struct GapHistory {
    std::function<std::uint64_t()> liveHead;
    std::function<std::optional<std::string>()> storeUUID; // null: the event store is not compared
    std::function<std::optional<std::uint64_t>()> oldest;  // the oldest event that the history still holds
    /// Nothing when the replay did not reach the end of the history. The handlers are not called any more afterwards.
    std::function<std::optional<std::uint64_t>(
        std::uint64_t since, FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice)>
        replay;
    /// Runs a write to the journal, or throws if writes are no longer allowed. If null, writes run directly.
    std::function<void(const std::function<void()>& change)> write{};
};

/// Replays the history over a gap into the journal and records, for each scope, the range that was replayed without
/// loss as coverage. Never throws: problems are reported in the result. `storeUUID` is the event store that the gap's
/// IDs belong to.
GapFillReport fillGap(const EventRange& gap, JournalStore& journal, const std::vector<std::string>& scopes,
    const std::optional<std::string>& storeUUID, const GapHistory& history);

} // namespace corvane
