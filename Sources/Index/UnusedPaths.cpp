/*
 * Deletes queued paths that no change entry and no child path refers to, and keeps the queue in
 * the table `paths_gc` throughout. A round takes a batch of IDs, highest first, and remove()
 * settles one candidate at a time, queueing the folder of a deleted path. If that folder is
 * further on in the batch, its turn still comes in this round; otherwise it waits for a later one.
 */
#include "Sources/Index/UnusedPaths.h"

#include "Sources/Index/PathNames.h"

#include <algorithm>
#include <chrono>
#include <vector>

namespace corvane {

using Moment = std::chrono::steady_clock;

bool UnusedPaths::hasCandidates() { return database_.integer("SELECT EXISTS (SELECT 1 FROM paths_gc)") == 1; }

std::int64_t UnusedPaths::collectRound(std::int64_t batch, double budget)
{
    const Moment::time_point end =
        Moment::now() + std::chrono::duration_cast<Moment::duration>(std::chrono::duration<double>(budget));
    // A path has a higher ID than its folder: a folder and its contents go in one round.
    std::vector<PathTree::ID> candidates;
    {
        // A negative LIMIT would load the whole table in SQLite, so at least 1 is asked for. The
        // block closes the query before remove() changes the same table.
        platform::Query rows = database_.query("SELECT id FROM paths_gc ORDER BY id DESC LIMIT ?1");
        for (rows.with(std::max<std::int64_t>(batch, 1)); rows.step();)
            candidates.push_back(rows.integer(0));
    }
    const bool hasNames = PathNames::exist(database_);
    std::int64_t removed = 0;
    for (std::size_t index = 0; index < candidates.size(); ++index) {
        // Stopping here loses nothing, as the candidates not yet reached still have their rows in
        // `paths_gc`. The first 256 are handled whatever the budget is.
        if (index != 0 && index % 256 == 0 && Moment::now() > end)
            break;
        removed += remove(candidates[index], hasNames) ? 1 : 0;
    }
    if (removed > 0) {
        // Other connections may remember the IDs, which can be given out again.
        database_.execute("INSERT INTO index_meta(key, value) VALUES ('paths_generation', '1') "
                          "ON CONFLICT(key) DO UPDATE SET value = CAST(value AS INTEGER) + 1");
        tree_.checkGeneration();
    }
    return removed;
}

bool UnusedPaths::remove(PathTree::ID id, bool hasNames)
{
    std::optional<PathTree::ID> folder;
    {
        // RETURNING gives a row only for a deleted path, so `folder` stays empty when the path is
        // still used or no longer exists.
        platform::Query removal =
            database_.query("DELETE FROM paths WHERE id = ?1 "
                            "AND NOT EXISTS (SELECT 1 FROM change_entries WHERE path_id = ?1) "
                            "AND NOT EXISTS (SELECT 1 FROM change_entries WHERE moved_from_id = ?1) "
                            "AND NOT EXISTS (SELECT 1 FROM paths c WHERE c.parent = ?1) "
                            "RETURNING parent");
        removal.with(id);
        while (removal.step())
            folder = removal.integer(0);
    }
    if (folder && hasNames)
        database_.query("DELETE FROM path_names WHERE rowid = ?1").with(id).run();
    database_.query("DELETE FROM paths_gc WHERE id = ?1").with(id).run();
    // Zero stands for two cases that queue nothing: the path was not deleted, or it has no folder
    // above it. A folder that is queued already keeps its one row.
    if (folder.value_or(0) != 0)
        database_.query("INSERT OR IGNORE INTO paths_gc(id) VALUES (?1)").with(*folder).run();
    return folder.has_value();
}

} // namespace corvane
