/*
 * Deletes path nodes that nothing refers to, gives free pages back, and reports the journal
 * database's sizes and row counts. The two long jobs, `deleteUnusedNodes` and `incrementalVacuum`,
 * work in rounds: each round takes the store's lock anew, does one bounded step and rests only
 * after the lock is released. Row counts and table sizes are read through `readBeside`; the other
 * calls hold the lock while they run.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalSchema.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>
#include <limits>
#include <sqlite3.h>

namespace corvane {

using platform::concat;
using platform::Database;
using platform::Query;

namespace {

// `deleted` may be 0 although nodes were looked at, so only a missing batch ends the walk, not a
// zero.
struct NodeBatch {
    PathTree::ID lowest; // that was looked at
    std::int64_t deleted;
};

/// Looks at the next nodes below `end`; nothing where there are none.
std::optional<NodeBatch> deleteNodes(const JournalStore::Guard& guard, PathTree::ID end, std::int64_t size)
{
    Database& database = guard.database();
    std::vector<PathTree::ID> nodes;
    {
        // The IDs are collected first, so that the read statement is gone before rows of the same
        // table are deleted.
        Query rows = database.query("SELECT id FROM nodes WHERE id < ?1 ORDER BY id DESC LIMIT ?2");
        for (rows.with(end, size); rows.step();)
            nodes.push_back(rows.integer(0));
    }
    if (nodes.empty())
        return std::nullopt;

    platform::Transaction transaction(database);
    std::int64_t deleted = 0;
    {
        // The conditions are tested anew for each node, so a folder goes in the same batch as its
        // last child. With unused nodes 5 in 3 and 3 in 1, the order 5, 3, 1 removes all three.
        Query deletion = database.query("DELETE FROM nodes WHERE id = ?1 "
                                        "AND NOT EXISTS (SELECT 1 FROM events WHERE path_id = ?1) "
                                        "AND NOT EXISTS (SELECT 1 FROM nodes c WHERE c.parent = ?1)");
        for (const PathTree::ID node : nodes) {
            deletion.again().with(node).run();
            deleted += database.changes();
        }
    }
    // The new generation is part of the same transaction as the deletions, so neither can be
    // stored without the other. A batch that deleted nothing leaves it alone.
    if (deleted > 0) {
        database
            .query("INSERT INTO meta(key, value) VALUES ('nodes_generation', '1') "
                   "ON CONFLICT(key) DO UPDATE SET value = CAST(value AS INTEGER) + 1")
            .run();
        JournalSchema::raiseVersion(database, JournalSchema::pruneLog);
        guard.tree().checkGeneration();
    }
    transaction.commit();
    // The IDs are descending, so the last one is the lowest.
    return NodeBatch{nodes.back(), deleted};
}

/// Answers the bytes that it freed.
std::int64_t vacuumStep(const JournalStore::Guard& guard, std::int64_t pages)
{
    Database& database = guard.database();
    const auto freePages = [&database] { return database.integer("PRAGMA freelist_count").value_or(0); };
    const std::int64_t before = freePages();
    if (before < 1)
        return 0;
    // At least one page: SQLite would take 0 or less as an order to empty the whole free list in
    // one go.
    database.query(concat("PRAGMA incremental_vacuum(", std::max<std::int64_t>(pages, 1), ")")).run();
    // With 120 free pages before, 20 after and 4096 bytes a page, this is 409600. A free list that
    // has grown counts as 0.
    return std::max<std::int64_t>(before - freePages(), 0) * database.integer("PRAGMA page_size").value_or(0);
}

} // namespace

// MARK: Nodes

std::int64_t JournalStore::deleteUnusedNodes(const Batches& batches)
{
    std::int64_t deleted = 0;
    // Children have higher IDs than their parents: on the way down a folder comes after all that was in it.
    PathTree::ID end = std::numeric_limits<PathTree::ID>::max();
    // The guard is a temporary of the condition and is gone before the body runs. A size below 1
    // is raised, since LIMIT 0 would find no rows and end the walk at once.
    while (const auto batch = deleteNodes(lock(), end, std::max<std::int64_t>(batches.size, 1))) {
        deleted += batch->deleted;
        // The bound is exclusive, so no node is looked at twice, and nodes still in use can't
        // stall the walk.
        end = batch->lowest;
        batches.rest();
    }
    return deleted;
}

// MARK: Statistics

std::string JournalStore::filePath()
{
    const Guard guard = lock();
    const char* path = sqlite3_db_filename(database_.handle(), "main");
    return path ? path : "";
}

JournalStore::StorageStats JournalStore::storageStats()
{
    const Guard guard = lock();
    const auto setting = [this](const char* pragma) { return database_.integer(pragma).value_or(0); };
    return {setting("PRAGMA page_size"), setting("PRAGMA page_count"), setting("PRAGMA freelist_count")};
}

std::optional<std::map<std::string, std::int64_t>> JournalStore::tableSizes()
{
    return readBeside([](const Guard& guard) -> std::optional<std::map<std::string, std::int64_t>> {
        // Only some builds of SQLite have the `dbstat` table, and a query on it fails in the
        // others. Indexes appear in it under their own names, apart from their tables.
        if (!guard.database().integer("SELECT 1 FROM pragma_module_list WHERE name = 'dbstat'"))
            return std::nullopt;
        std::map<std::string, std::int64_t> sizes;
        Query rows = guard.database().query("SELECT name, sum(pgsize) FROM dbstat GROUP BY name");
        while (rows.step())
            sizes.emplace(rows.string(0), rows.integer(1));
        return sizes;
    });
}

std::int64_t JournalStore::totalEvents() { return rowCount("SELECT count(*) FROM events"); }
std::int64_t JournalStore::totalNodes() { return rowCount("SELECT count(*) FROM nodes"); }

std::int64_t JournalStore::rowCount(const char* query)
{
    // A `StoreError` also gives 0, so 0 means either an empty table or one that could not be
    // counted.
    try {
        return readBeside([query](const Guard& guard) { return guard.database().integer(query).value_or(0); });
    } catch (const StoreError&) {
        return 0;
    }
}

// MARK: Free pages

std::int64_t JournalStore::incrementalVacuum(const Batches& batches)
{
    std::int64_t bytes = 0;
    while (isIncrementalVacuum()) {
        const std::int64_t freed = vacuumStep(lock(), batches.size);
        // Stops when the free list is empty, and also when a step made no headway, which would
        // otherwise repeat forever.
        if (freed == 0)
            break;
        bytes += freed;
        batches.rest();
    }
    return bytes;
}

void JournalStore::vacuum()
{
    const Guard guard = lock();
    // With a write-ahead log the rebuilt database first lands in the log; the checkpoint moves it
    // into the main file and cuts the log to zero bytes. VACUUM fails inside an open transaction.
    database_.execute("VACUUM; PRAGMA wal_checkpoint(TRUNCATE)");
}

bool JournalStore::checkpoint() { return lock().database().truncateLog(); }

} // namespace corvane
