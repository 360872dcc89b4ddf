#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Index/ChangeSetRecord.h"

namespace corvane {

/// The mapping between change set records and table rows.
struct SetRows {
    /// What a query over `change_sets s` selects for a record.
    static constexpr const char* columns =
        "s.id, s.scope, s.older_key, s.newer_key, s.older, s.newer, s.newer_date, s.lower_id, s.upper_id, s.boundary, "
        "s.method, s.status, s.rescan, s.built_at, s.note, s.entry_count";
    static constexpr int columnCount = 16;

    /// The record whose columns come first in the row. Unknown values are read as their weakest meaning.
    static ChangeSetRecord record(const platform::Query& row);

    /// Adds the row and gives its ID.
    static std::int64_t insert(platform::Database& database, const ChangeSetRecord& record);
};

} // namespace corvane
