#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Base/JournalCoverage.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What a store file holds, without opening it as a store: nothing is created, converted or written. A value is absent
/// where its table or key is missing or unreadable.
struct StoreInspection {
    std::optional<std::int64_t> journalSchema;
    std::optional<std::int64_t> indexSchema;
    std::optional<std::int64_t> events;
    std::optional<std::int64_t> coverageRows;
    std::optional<std::uint64_t> lastEventID;
    std::optional<std::string> storeUUID;
    std::optional<std::string> pendingGaps; // as stored
    std::optional<platform::Time> lastPruneAt;
    std::optional<std::int64_t> samples;
    std::map<std::string, std::map<std::string, std::int64_t>> sets; // how many by scope and status
    std::vector<JournalCoverage> coverage;

    /// Nothing where there is no file or it can't be opened.
    static std::optional<StoreInspection> inspect(const std::string& store);

    friend bool operator==(const StoreInspection&, const StoreInspection&) = default;
};

} // namespace corvane
