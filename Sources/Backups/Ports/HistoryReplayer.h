#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

class HistoryReplayer {
public:
    virtual ~HistoryReplayer() = default;

    /// Brings the event service's history of `path` from the ID `since` on into the journal and records it as covered.
    /// Answers the ID that it reached, or nothing where it can't vouch that no event was lost. Throws on failure.
    virtual std::optional<std::uint64_t> replay(const std::string& path, std::uint64_t since) = 0;
};

} // namespace corvane
