/*
 * Walks down `paths` from the folder's children and looks for one entry that counts, so the
 * folder's own entries have no say. Entries with the evidence bit 256 are passed over.
 */
#include "Sources/Index/SubtreeChanges.h"

namespace corvane {

bool subtreeHasChanges(platform::Database& database, PathTree::ID folder)
{
    // CROSS JOIN makes SQLite keep this loop order: the subtree's paths outside, their entries
    // inside.
    platform::Query row =
        database.query("WITH RECURSIVE sub(id) AS (SELECT id FROM paths WHERE parent = ?1 "
                       "UNION ALL SELECT p.id FROM paths p JOIN sub ON p.parent = sub.id) "
                       "SELECT EXISTS (SELECT 1 FROM sub CROSS JOIN change_entries e ON e.path_id = sub.id "
                       "JOIN change_sets s ON s.id = e.set_id WHERE s.status = 'complete' "
                       "AND e.change IN ('added','modified','removed') AND (e.evidence & 256) = 0)");
    return row.with(folder).step() && row.integer(0) != 0;
}

} // namespace corvane
