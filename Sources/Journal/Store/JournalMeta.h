#pragma once

#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The keys of the journal's `meta` table, and the formats of their values. Parsing skips what is malformed.
struct JournalMeta {
    using Spans = std::map<std::string, EventRange>; // by event store

    /// The event store that the journal follows.
    static constexpr const char* storeUUIDKey = "fsevents_store_uuid";
    /// Where recording resumes.
    static constexpr const char* lastEventIDKey = "last_event_id";
    /// "UUID|ID": the start of the segment being recorded.
    static constexpr const char* openSegmentKey = "recorder_open_segment";
    /// "UUID|RANGES": what is still to be replayed.
    static constexpr const char* gapsKey = "recorder_gaps";
    /// How often each gap has failed to fill.
    static constexpr const char* stuckGapsKey = "recorder_stuck_gaps";
    /// Earlier event stores whose events are still held.
    static constexpr const char* retiredStoresKey = "retired_fsevents_stores";
    /// The event IDs of each retired store.
    static constexpr const char* retiredSpansKey = "retired_store_spans";
    /// Counts the deletions of events.
    static constexpr const char* pruneGenerationKey = "prune_generation";
    /// When retention last finished.
    static constexpr const char* lastPruneKey = "last_prune_at";

    static std::optional<std::uint64_t> eventID(const std::optional<std::string>& text);
    static std::optional<std::int64_t> number(const std::optional<std::string>& text);

    /// "UUID|PAYLOAD": the payload, if the value belongs to this event store ("" where there is none).
    static std::optional<std::string> payload(const std::optional<std::string>& value, std::string_view storeUUID);
    /// "10-20,30-40"
    static std::vector<EventRange> ranges(std::string_view text);
    /// Every event ID in a text like that.
    static std::vector<std::uint64_t> eventIDs(std::string_view text);

    /// "UUID,UUID"
    static std::vector<std::string> list(std::string_view text);
    /// "UUID:10-20,UUID:30-40"
    static Spans spans(std::string_view text);
    static std::string text(const Spans& spans);
};

} // namespace corvane
