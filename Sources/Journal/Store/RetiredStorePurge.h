#pragma once

#include "Sources/Base/EventRange.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What retired event stores left in the journal and a purge removed, or would remove.
struct RetiredStorePurge {
    std::vector<std::string> stores;
    std::optional<EventRange> range; // whose events are deleted
    std::optional<std::string> kept; // what stays, and why
    std::int64_t events = 0;
    std::int64_t coverageRows = 0;
    std::int64_t holes = 0;
    std::int64_t prunedLogRows = 0;
    std::int64_t transactions = 0; // 0: nothing was done yet

    void note(const std::string& whatIsKept) { kept = kept ? *kept + "; " + whatIsKept : whatIsKept; }

    bool isEmpty() const { return !range && coverageRows == 0 && holes == 0 && prunedLogRows == 0; }

    friend bool operator==(const RetiredStorePurge&, const RetiredStorePurge&) = default;
};

} // namespace corvane
