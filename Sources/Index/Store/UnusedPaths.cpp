/*
 * Deletes rows of `paths` that no change entry and no child path refers to. A round loads queued
 * IDs from `paths_gc` into a set with the highest first, and remove() tests and deletes one at a
 * time. The folder of a deleted path joins the same set, so a whole chain of emptied folders can
 * go in one round. What the time budget leaves over goes back to the table.
 */
#include "Sources/Index/Store/UnusedPaths.h"

#include "Sources/Index/Store/PathNames.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <set>

namespace corvane {

using Moment = std::chrono::steady_clock;

bool UnusedPaths::hasCandidates() { return database_.integer("SELECT EXISTS (SELECT 1 FROM paths_gc)") == 1; }

std::int64_t UnusedPaths::collectRound(std::int64_t batch, double budget)
{
    const Moment::time_point end =
        Moment::now() + std::chrono::duration_cast<Moment::duration>(std::chrono::duration<double>(budget));
    // A path has a higher ID than its folder: a folder's turn comes after that of all its contents.
    std::set<PathTree::ID, std::greater<>> candidates;
    {
        // SQLite reads a negative LIMIT as no limit at all, hence the lower bound of 1. The block
        // ends the query before the loop below changes the table it reads.
        platform::Query rows = database_.query("SELECT id FROM paths_gc ORDER BY id DESC LIMIT ?1");
        for (rows.with(std::max<std::int64_t>(batch, 1)); rows.step();)
            candidates.insert(rows.integer(0));
    }
    const bool hasNames = PathNames::exist(database_);
    std::int64_t removed = 0;
    // With path 7 in folder 5 and 5 in folder 2, deleting 7 adds 5, and deleting 5 adds 2. `seen`
    // starts at 1, so the clock is first read after 256 candidates, however small the budget is.
    for (std::int64_t seen = 1; !candidates.empty(); ++seen) {
        const PathTree::ID id = *candidates.begin();
        candidates.erase(candidates.begin());
        if (const std::optional<PathTree::ID> folder = remove(id, hasNames)) {
            ++removed;
            if (*folder != 0)
                candidates.insert(*folder);
        }
        if (seen % 256 == 0 && Moment::now() > end)
            break;
    }
    // Folders that joined during the round are in memory only and would be forgotten here.
    // Candidates from the table still have their row, which is why duplicates are ignored.
    for (const PathTree::ID id : candidates)
        database_.query("INSERT OR IGNORE INTO paths_gc(id) VALUES (?1)").with(id).run();
    if (removed > 0) {
        // Other connections may remember the IDs, which can be given out again.
        database_.execute("INSERT INTO index_meta(key, value) VALUES ('paths_generation', '1') "
                          "ON CONFLICT(key) DO UPDATE SET value = CAST(value AS INTEGER) + 1");
        tree_.checkGeneration();
    }
    return removed;
}

/// The path's folder, if nothing uses the path and it is gone now.
std::optional<PathTree::ID> UnusedPaths::remove(PathTree::ID id, bool hasNames)
{
    std::optional<PathTree::ID> folder;
    {
        // The test and the deletion are one statement, and a row comes back only if the path was
        // deleted. An empty `folder` therefore means that the path is still in use or was gone
        // already.
        platform::Query removal =
            database_.query("DELETE FROM paths WHERE id = ?1 "
                            "AND NOT EXISTS (SELECT 1 FROM change_entries WHERE path_id = ?1) "
                            "AND NOT EXISTS (SELECT 1 FROM change_entries WHERE moved_from_id = ?1) "
                            "AND NOT EXISTS (SELECT 1 FROM paths c WHERE c.parent = ?1) RETURNING parent");
        removal.with(id);
        while (removal.step())
            folder = removal.integer(0);
    }
    if (folder && hasNames)
        database_.query("DELETE FROM path_names WHERE rowid = ?1").with(id).run();
    // The candidate leaves the queue even if its path is still in use. It is looked at again only
    // after something queues it anew.
    database_.query("DELETE FROM paths_gc WHERE id = ?1").with(id).run();
    return folder;
}

} // namespace corvane
