/*
 * Writes and removes change sets together with their entries, and lists in `paths_gc` the paths
 * that may have lost their last use. Removing a set puts its paths there; inserting one takes the
 * paths it uses off again. When a set is removed and then written anew, only paths that the new
 * entries no longer name stay listed from it.
 */
#include "Sources/Index/Store/SetWriter.h"

#include "Sources/Index/Store/PathNames.h"
#include "Sources/Index/Store/SetRows.h"

namespace corvane {

using platform::Query;

namespace {

template <class Case>
std::optional<std::string_view> nameOf(const std::optional<Case>& value)
{
    return value ? std::optional(caseName(*value)) : std::nullopt;
}

} // namespace

void SetWriter::remove(const std::string& scope, std::int64_t newerKey)
{
    // The order matters: the paths are noted while the entries still name them, and the set's row
    // goes last because the other statements find its ID through it. Without such a set, nothing
    // changes.
    for (const char* sql : {
             "INSERT OR IGNORE INTO paths_gc(id) "
             "SELECT path_id FROM change_entries WHERE set_id = "
             "(SELECT id FROM change_sets WHERE scope = ?1 AND newer_key = ?2) "
             "UNION ALL SELECT moved_from_id FROM change_entries WHERE moved_from_id IS NOT NULL AND set_id = "
             "(SELECT id FROM change_sets WHERE scope = ?1 AND newer_key = ?2)",
             "DELETE FROM change_entries WHERE set_id = "
             "(SELECT id FROM change_sets WHERE scope = ?1 AND newer_key = ?2)",
             "DELETE FROM change_sets WHERE scope = ?1 AND newer_key = ?2",
         })
        database_.query(sql).with(scope, newerKey).run();
}

ChangeSetRecord SetWriter::insert(const ChangeSetRecord& record, const std::vector<ChangeEntry>& entries)
{
    ChangeSetRecord stored = record;
    // The count comes from the entries given, whatever the record says.
    stored.entryCount = static_cast<std::int64_t>(entries.size());
    const std::int64_t id = SetRows::insert(database_, stored);
    insertEntries(entries, id);
    // Has to follow the insertion of the entries, since the paths are read back from them.
    database_
        .query("DELETE FROM paths_gc WHERE id IN (SELECT path_id FROM change_entries WHERE set_id = ?1 "
               "UNION ALL SELECT moved_from_id FROM change_entries WHERE set_id = ?1 AND moved_from_id IS NOT NULL)")
        .with(id)
        .run();
    stored.id = id;
    return stored;
}

void SetWriter::insertEntries(const std::vector<ChangeEntry>& entries, std::int64_t setID)
{
    // Taken before new paths are made, and 0 for an empty table. If it is 120 and the entries add
    // 121 and 122, only those two names are indexed at the end; this relies on new paths getting
    // higher IDs.
    const PathTree::ID last = database_.integer("SELECT coalesce(max(id), 0) FROM paths").value_or(0);
    {
        Query insert = database_.query("INSERT INTO change_entries(set_id, path_id, change, is_dir, unit, older_state, "
                                       "newer_state, older_basis, newer_basis, certain, evidence, moved_from_id) "
                                       "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12)");
        for (const ChangeEntry& entry : entries) {
            const PathTree::ID path = tree_.makeNode(entry.path);
            const std::optional<PathTree::ID> movedFrom =
                entry.movedFrom ? std::optional(tree_.makeNode(*entry.movedFrom)) : std::nullopt;
            insert.again()
                .with(setID, path, caseName(entry.change), entry.isDirectory, entry.isUnit, nameOf(entry.olderState),
                    nameOf(entry.newerState), nameOf(entry.olderBasis), nameOf(entry.newerBasis), entry.certain,
                    entry.evidence, movedFrom)
                .run();
        }
    }
    PathNames::fill(database_, last);
}

} // namespace corvane
