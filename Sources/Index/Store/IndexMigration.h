#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Index/Store/IndexMigrationOptions.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace corvane {

/// Creates the index's tables and migrates older versions. Several processes may run it concurrently, and an
/// interrupted migration resumes at the next run.
class IndexMigration {
public:
    static constexpr std::int64_t currentVersion = 7;

    IndexMigration(platform::Database& database, PathTree& tree, const IndexMigrationOptions& options)
        : database_(database), tree_(tree), options_(options)
    {}

    /// Up to the current version; a newer one is refused.
    void run();

    /// Deletes what the conversion to paths by ID has left of the old entries. False when there was nothing left.
    bool dropOldEntries();
    /// Returns free pages to the file system, if the file has incremental auto-vacuum.
    void vacuum();

private:
    class Timing;

    std::int64_t storedVersion();
    void setVersion(std::int64_t version);
    void runStep(std::int64_t version);
    void dropReadsOfPlaceholders();

    void convertEntries();
    bool convertChunk();
    std::optional<std::int64_t> discardChangedSets();
    bool copyEntries();
    bool dropChunk();

    bool hasColumn(std::string_view table, std::string_view column);
    void pause(double seconds) const;

    platform::Database& database_;
    PathTree& tree_;
    const IndexMigrationOptions& options_;
};

} // namespace corvane
