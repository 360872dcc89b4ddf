#pragma once

#include "Sources/Browse/ChangeListRow.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A group's changes that are not shown by default: their number, and what was loaded of them.
struct HiddenSection {
    ChangeCounts counts; // of all of them
    std::vector<ChangeListRow> rows;
    bool isLoaded = false;
    std::int64_t moreChanges = 0; // that the top level's limit left out

    HiddenSection() = default;
    explicit HiddenSection(const ChangeCounts& number) : counts(number) {}

    bool isEmpty() const { return counts.total() == 0; }
    std::vector<BrowseChange> changes() const;

    /// Puts a loaded level under the folder row of that path, or, without one, at the top.
    void insertLevel(ChangeLevel level, const std::optional<std::string>& folder);
    /// Whether that folder's row is loaded; nothing where there is no such row.
    std::optional<bool> loadedState(const std::string& folder) const;

    friend bool operator==(const HiddenSection&, const HiddenSection&) = default;
};

} // namespace corvane
