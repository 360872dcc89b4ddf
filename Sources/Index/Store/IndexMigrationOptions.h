#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

namespace corvane {

/// How a large index is brought up to date: in short transactions, with pauses in which others may write.
struct IndexMigrationOptions {
    std::int64_t chunkRows = 20'000;   // entries converted in one transaction
    std::int64_t cleanupRows = 50'000; // old entries deleted in one transaction
    std::int64_t vacuumPages = 1024;   // pages given back at a time
    double pause = 0.1;                // seconds between two transactions
    bool nameIndex = true;             // whether names get a full-text index, where SQLite offers it

    /// For tests: the conversion fails after this many unfinished chunks, keeping what it has converted.
    std::optional<std::int64_t> stopAfterChunks;
    /// Called after each transaction, with its duration.
    std::function<void(std::string_view label, double seconds)> onTransaction;
};

} // namespace corvane
