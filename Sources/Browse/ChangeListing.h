#pragma once

#include "Sources/Base/CaseNames.h"
#include "Sources/Browse/ChangeGroup.h"
#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

enum class ChangeFilter {
    all,
    deleted,
    lastCopyAtRisk, // documents whose last backed-up copy is about to go
};

constexpr auto caseNames(ChangeFilter) { return std::to_array<std::string_view>({"all", "deleted", "lastCopyAtRisk"}); }

/// A request for a listing of changes.
struct ChangeQuery {
    static constexpr std::int64_t noLimit = std::numeric_limits<std::int64_t>::max();

    ChangeFilter filter = ChangeFilter::all;
    std::optional<std::string> location; // a folder; without one everything
    bool includeMetadata = false;        // changes of attributes alone
    std::int64_t limit = noLimit;        // of shown items
    FolderOverrides overrides;
    std::int64_t maxBackups = noLimit;

    friend bool operator==(const ChangeQuery&, const ChangeQuery&) = default;
};

struct ChangeListing {
    std::vector<ChangeGroup> groups; // newest backup first
    bool isTruncated = false;        // by the query's limit
    std::int64_t olderBackups = 0;   // that `maxBackups` left out

    bool isEmpty() const { return groups.empty(); }
    std::int64_t shownCount() const;
    /// Every package counts as one.
    std::int64_t entryCount() const;

    friend bool operator==(const ChangeListing&, const ChangeListing&) = default;
};

/// Where the older changes of a listing continue.
struct OlderChangesTarget {
    BrowseBackup backup;             // the first one before the asked date that has something to show
    std::int64_t backupsThrough = 0; // how many backups a listing must include to reach it
    std::int64_t shownBefore = 0;    // items that the groups above it show

    friend bool operator==(const OlderChangesTarget&, const OlderChangesTarget&) = default;
};

} // namespace corvane
