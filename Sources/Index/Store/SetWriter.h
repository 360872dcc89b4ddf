#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>
#include <string>
#include <vector>

namespace corvane {

/// Changes the tables of change sets and entries. It works on its owner's connection, inside a write transaction.
class SetWriter {
public:
    SetWriter(platform::Database& database, PathTree& tree) : database_(database), tree_(tree) {}

    /// Deletes the set of this scope and newer backup, if there is one. Its paths may be unused from then on.
    void remove(const std::string& scope, std::int64_t newerKey);
    /// Stores the set with its entries. The returned record has the set's ID and its number of entries.
    ChangeSetRecord insert(const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries);
    /// Fails when the set has an entry for one of the paths.
    void insertEntries(const std::vector<ChangeEntry>& entries, std::int64_t setID);

private:
    platform::Database& database_;
    PathTree& tree_;
};

} // namespace corvane
