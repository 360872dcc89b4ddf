#pragma once

#include "Sources/Index/ChangeEntry.h"

#include <optional>
#include <set>
#include <string>

namespace corvane {

/// Which entries of a change set are wanted.
struct EntryFilter {
    std::optional<std::set<ChangeEntry::Change>> kinds; // every kind if absent
    bool includesUnitContents = false;                  // items that are listed as part of a package

    /// The filter as an SQL condition on `change_entries e`, beginning with " AND "; empty if every entry is wanted.
    std::string condition() const;
};

} // namespace corvane
