#pragma once

#include "Sources/Base/CaseNames.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One item of the backup service's own comparison of two backups.
struct CompareEntry {
    enum class Change { added, removed, changed };
    friend constexpr auto caseNames(Change) { return std::to_array<std::string_view>({"added", "removed", "changed"}); }

    Change change = Change::changed;
    std::string path;                     // on this computer, normalised
    std::vector<std::string> differences; // the tool's names of what differs
    std::optional<std::int64_t> size;

    /// Whether only the item's metadata changed, not its contents.
    bool isMetadataOnly() const;

    friend bool operator==(const CompareEntry&, const CompareEntry&) = default;
};

} // namespace corvane
