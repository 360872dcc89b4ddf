#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"

#include <cstdint>
#include <optional>

namespace corvane {

/// Garbage collection of paths; the candidates are in the table `paths_gc`. It works on its owner's connection and
/// under its owner's lock.
class UnusedPaths {
public:
    UnusedPaths(platform::Database& database, PathTree& tree) : database_(database), tree_(tree) {}

    bool hasCandidates();
    /// Takes up to `batch` candidates, for about `budget` seconds, and removes the unused ones, with the folders that
    /// become empty. Returns their number. Runs in a write transaction.
    std::int64_t collectRound(std::int64_t batch, double budget);

private:
    std::optional<PathTree::ID> remove(PathTree::ID id, bool hasNames);

    platform::Database& database_;
    PathTree& tree_;
};

} // namespace corvane
