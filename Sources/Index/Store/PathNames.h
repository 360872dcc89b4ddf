#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"

namespace corvane {

/// The full-text index over the names of the index's paths. An index that was converted without it never gets one.
struct PathNames {
    /// Whether this build's SQLite supports the full-text index.
    static bool isAvailable();
    static bool exist(platform::Database& database);

    static void create(platform::Database& database);
    /// Adds the names of the paths whose IDs are above `last`, where there is a name index.
    static void fill(platform::Database& database, PathTree::ID last);
};

} // namespace corvane
