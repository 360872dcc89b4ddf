#pragma once

#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// The texts that the journal's table of settings holds. What can't be read is left out.
struct JournalMeta {
    using Spans = std::map<std::string, EventRange>; // by event store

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
