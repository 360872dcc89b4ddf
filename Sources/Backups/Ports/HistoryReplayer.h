#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

class HistoryReplayer {
public:
    virtual ~HistoryReplayer() = default;

    /// Replays the event history of `path` from the ID `since` into the journal, and records the coverage. Returns the
    /// ID reached, or nothing if events may have been lost. Throws on failure.
    virtual std::optional<std::uint64_t> replay(const std::string& path, std::uint64_t since) = 0;
};

} // namespace corvane
