/*
 * Deletes ranges of events in batches and estimates beforehand what a deletion would remove. Each
 * batch takes the mutex and a transaction of its own, in which the events, their coverage and the
 * prune log change together. The log's generation number rises with every batch that removed
 * something, which lets `extendCoverage` notice a deletion that happened during a delivery. The
 * estimate only reads, on a connection of its own where the store is a file.
 */
#include "Sources/Base/EventRangeLists.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalSchema.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <algorithm>
#include <chrono>
#include <sqlite3.h>
#include <thread>
#include <unordered_set>

namespace corvane {

using platform::Database;
using platform::Query;
using platform::Transaction;

namespace {

/// Whether the node has an event outside of the ranges, which are in order and apart.
bool keepsEvent(Database& database, PathTree::ID node, const std::vector<EventRange>& ranges)
{
    // With the range (10, 20] and events 15, 18 and 25, the first query finds 15, the search jumps
    // to 21, and 25 proves that the node is kept. Each jump passes a whole range, however many
    // events it holds.
    std::uint64_t from = 0; // nothing outside of the ranges lies below
    while (true) {
        const auto next = database.integer(
            "SELECT event_id FROM events WHERE path_id = ?1 AND event_id >= ?2 ORDER BY event_id LIMIT 1", node,
            storedBound(from));
        if (!next)
            return false;
        const auto id = static_cast<std::uint64_t>(*next);
        const auto range =
            std::ranges::find_if(ranges, [id](const EventRange& candidate) { return candidate.contains(id); });
        if (range == ranges.end())
            return true;
        // SQLite's integers are signed, so no stored ID lies beyond this bound. Returning here
        // also keeps the addition below from overflowing.
        if (range->upperInclusive >= INT64_MAX)
            return false;
        from = range->upperInclusive + 1;
    }
}

/// Children have higher IDs than their parents, so that one way down sees them first.
std::int64_t countUnusedNodes(Database& database, const std::vector<EventRange>& ranges)
{
    std::int64_t count = 0;
    std::unordered_set<PathTree::ID> needed;
    Query nodes = database.query("SELECT id, parent FROM nodes ORDER BY id DESC");
    while (nodes.step()) {
        const PathTree::ID node = nodes.integer(0);
        // A node that a kept child has asked for needs no query, and erasing it keeps the set
        // small. Any kept node in turn asks for its parent: if only node 3 of the chain 1, 2, 3
        // keeps an event, none of the three is counted.
        if (needed.erase(node) > 0 || keepsEvent(database, node, ranges))
            needed.insert(nodes.integer(1));
        else
            ++count;
    }
    return count;
}

} // namespace

void JournalStore::Batches::rest() const
{
    if (pause > 0)
        std::this_thread::sleep_for(std::chrono::duration<double>(pause));
}

// MARK: Deletion

JournalStore::DeleteResult JournalStore::deleteRange(
    const EventRange& range, const Batches& batches, const std::optional<std::string>& storeUUID)
{
    DeleteResult total;
    std::optional<std::int64_t> logRow;
    for (EventRange rest = range; !rest.isEmpty();) {
        // Sleeps before the lock is taken, so that others can use the store meanwhile. There is no
        // pause before the first batch or after the last.
        if (total.transactions > 0)
            batches.rest();
        const Guard guard = lock();
        Transaction transaction(database_);
        // Checked again in each batch, since the event store can change while the mutex is free. A
        // missing entry counts as a change too.
        if (storeUUID && metaValue(guard, JournalMeta::storeUUIDKey) != storeUUID)
            database_.fail(SQLITE_ABORT, "the FSEvents store changed: the rest of the range is kept");
        const EventRange batch{rest.lowerExclusive, batchEnd(guard, rest, batches.size)};
        const DeleteResult deleted = deleteEvents(guard, batch);
        // `deleteEvents` leaves `transactions` at 0, so this compares only events and coverage. A
        // batch that changed neither leaves no trace in the log.
        if (deleted != DeleteResult()) {
            database_
                .query("INSERT INTO meta(key, value) VALUES ('prune_generation', '1') "
                       "ON CONFLICT(key) DO UPDATE SET value = CAST(value AS INTEGER) + 1")
                .run();
            // The whole call shares one log row. It starts at the first batch that removed
            // something, and later batches only move its end. The zeros are placeholders that the
            // update below replaces within the same transaction.
            if (!logRow) {
                database_.query("INSERT INTO pruned(from_id, to_id, gen) VALUES (?, 0, 0)")
                    .with(storedBound(batch.lowerExclusive))
                    .run();
                logRow = database_.lastInsertedRow();
            }
            database_
                .query("UPDATE pruned SET to_id = ?2, "
                       "gen = (SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'prune_generation') "
                       "WHERE rowid = ?1")
                .with(*logRow, storedBound(batch.upperInclusive))
                .run();
            JournalSchema::raiseVersion(database_, JournalSchema::pruneLog);
        }
        transaction.commit();
        total.events += deleted.events;
        total.coverageRowsDeleted += deleted.coverageRowsDeleted;
        total.coverageRowsTrimmed += deleted.coverageRowsTrimmed;
        ++total.transactions;
        rest.lowerExclusive = batch.upperInclusive;
    }
    return total;
}

// With size 2 and events 150, 300 and 500 in (100, 900], the first batch ends at 300. Fewer than
// two events are left then, so the second reaches to 900 and takes in the coverage after the last
// event. The result always lies above the lower bound of a range that isn't empty, so the callers'
// loops end.
std::uint64_t JournalStore::batchEnd(const Guard& guard, const EventRange& range, std::int64_t size)
{
    const auto last = guard.database().integer(
        "SELECT event_id FROM events WHERE event_id > ?1 AND event_id <= ?2 ORDER BY event_id LIMIT 1 OFFSET ?3",
        storedBound(range.lowerExclusive), storedBound(range.upperInclusive), std::max<std::int64_t>(size, 1) - 1);
    return last ? static_cast<std::uint64_t>(*last) : range.upperInclusive;
}

JournalStore::DeleteResult JournalStore::deleteEvents(const Guard& guard, const EventRange& range)
{
    DeleteResult result;
    guard.database()
        .query("DELETE FROM events WHERE event_id > ?1 AND event_id <= ?2")
        .with(storedBound(range.lowerExclusive), storedBound(range.upperInclusive))
        .run();
    // Read before the coverage is cut, whose statements would replace this number.
    result.events = guard.database().changes();
    const CoverageCut cut = removeFromCoverage(guard, range, std::nullopt);
    result.coverageRowsDeleted = cut.rowsDeleted;
    result.coverageRowsTrimmed = cut.rowsTrimmed;
    return result;
}

std::vector<EventRange> JournalStore::prunedRanges(const EventRange& window)
{
    const Guard guard = lock();
    std::vector<EventRange> ranges;
    try {
        // Ranges exclude their lower end, so touching is not overlapping: for the window (100,
        // 200], a row (50, 100] is left out and (50, 101] is returned.
        Query rows =
            database_.query("SELECT from_id, to_id FROM pruned WHERE from_id < ?2 AND to_id > ?1 ORDER BY from_id");
        rows.with(storedBound(window.lowerExclusive), storedBound(window.upperInclusive));
        while (rows.step())
            ranges.push_back(
                {static_cast<std::uint64_t>(rows.integer(0)), static_cast<std::uint64_t>(rows.integer(1))});
    } catch (const StoreError&) {
        ranges.clear();
    }
    return ranges;
}

// MARK: Estimate

JournalStore::PruneEstimate JournalStore::pruneEstimate(const std::vector<EventRange>& ranges)
{
    if (ranges.empty())
        return {};
    // Overlapping ranges are merged first. Otherwise shared events would count twice, and
    // `keepsEvent` relies on ranges that are in order and apart.
    return readBeside([distinct = coalesceRanges(ranges, {})](const Guard& guard) {
        Database& database = guard.database();
        const platform::ReadTransaction transaction(database);
        PruneEstimate estimate;
        for (const EventRange& range : distinct) {
            estimate.events += database
                                   .integer("SELECT count(*) FROM events WHERE event_id > ?1 AND event_id <= ?2",
                                       storedBound(range.lowerExclusive), storedBound(range.upperInclusive))
                                   .value_or(0);
        }
        estimate.nodes = countUnusedNodes(database, distinct);
        return estimate;
    });
}

} // namespace corvane
