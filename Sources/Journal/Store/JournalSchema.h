#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"

#include <string_view>

namespace corvane {

/// The layout of the journal's tables. The schema version, kept in the `meta` table, is raised only at the first use of
/// a feature that earlier builds don't know: the prune log (3), holes (4).
struct JournalSchema {
    static constexpr int pathIDs = 2;
    static constexpr int pruneLog = 3;
    static constexpr int holes = 4;
    static constexpr int newestSupported = holes;

    /// Refuses a store of a newer version; `advice` ends the message. A file without a journal passes.
    static void checkVersion(platform::Database& database, std::string_view advice = "");
    /// Whether the tables are there that every reader needs.
    static bool isReadable(platform::Database& database);

    /// Creates what is missing and converts older layouts, in one transaction.
    static void bringUpToDate(platform::Database& database, PathTree& tree);

    /// Within the caller's transaction.
    static void raiseVersion(platform::Database& database, int version);
};

} // namespace corvane
