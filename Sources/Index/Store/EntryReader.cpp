/*
 * Selects the entries of a change set and hands each row to a visitor as a ChangeEntry. all reads
 * the whole set; walk and scan read what lies at or below a folder, starting from the path tree or
 * from the set, and prefersWalk says which to take. The condition is appended to an open WHERE
 * clause, so it is either empty or continues that clause with AND, and it carries its values
 * itself, as only the methods' own parameters are bound.
 */
#include "Sources/Index/Store/EntryReader.h"

#include "Platform/Foundation/Text.h"

namespace corvane {

using platform::concat;
using platform::Query;

namespace {

/// How many entries are counted, at most, to choose between walk and scan.
constexpr std::int64_t countedEntries = 80'000;
constexpr std::int64_t fewEntries = 8;

} // namespace

std::string EntryReader::path(PathTree::ID parent, std::string_view name)
{
    return parent == 0 ? std::string(name) : PathTree::Texts::childPath(*texts_.directory(parent), name);
}

ChangeEntry EntryReader::entry(const Query& row, int column, std::string itsPath)
{
    // The offsets follow the order in EntryReader::columns, so the two have to change together.
    // m.parent is null where the join finds no path the entry was moved from.
    std::optional<std::string> movedFromPath;
    if (!row.isNull(column + 9))
        movedFromPath = path(row.integer(column + 9), row.text(column + 10));
    return ChangeEntry(std::move(itsPath),
        caseNamed<ChangeEntry::Change>(row.text(column)).value_or(ChangeEntry::Change::modified),
        row.integer(column + 1) != 0, row.integer(column + 2) != 0, caseNamed<ItemState>(row.text(column + 3)),
        caseNamed<ItemState>(row.text(column + 4)), caseNamed<StateBasis>(row.text(column + 5)),
        caseNamed<StateBasis>(row.text(column + 6)), row.integer(column + 7) != 0,
        static_cast<ChangeEntry::Evidence>(row.integer(column + 8)), std::move(movedFromPath));
}

void EntryReader::all(std::int64_t setID, const std::string& condition, const Visit& visit)
{
    Query rows = database_.query(concat("SELECT p.parent, p.name, ", columns,
        " FROM change_entries e JOIN paths p ON p.id = e.path_id ", movedFrom, "WHERE e.set_id = ?1", condition));
    for (rows.with(setID); rows.step();)
        visit(entry(rows, 2, path(rows.integer(0), rows.text(1))));
}

void EntryReader::walk(std::int64_t setID, const std::string& condition, PathTree::ID folder,
    const std::string& folderPath, const Visit& visit)
{
    // The recursion starts with the folder itself and appends one name per level, so the paths
    // come ready from the query. WHERE 1 lets the condition begin with AND, as in the other
    // queries.
    Query rows =
        database_.query(concat("WITH RECURSIVE sub(id, path) AS (SELECT ?2, ?3 UNION ALL "
                               "SELECT p.id, sub.path || '/' || p.name FROM paths p JOIN sub ON p.parent = sub.id) "
                               "SELECT sub.path, ",
            columns, " FROM sub JOIN change_entries e ON e.set_id = ?1 AND e.path_id = sub.id ", movedFrom, "WHERE 1",
            condition));
    for (rows.with(setID, folder, folderPath); rows.step();)
        visit(entry(rows, 1, rows.string(0)));
}

void EntryReader::scan(std::int64_t setID, const std::string& condition, PathTree::ID folder,
    const std::string& folderPath, const Visit& visit)
{
    PathTree::Texts inside(tree_, PathTree::Texts::Scope::seeded);
    inside.seed(folder, folderPath);
    Query rows = database_.query(concat("SELECT e.path_id, p.parent, p.name, ", columns,
        " FROM change_entries e JOIN paths p ON p.id = e.path_id ", movedFrom, "WHERE e.set_id = ?1", condition));
    for (rows.with(setID); rows.step();) {
        // The folder's own parent lies outside the seeded part, so the folder is recognised by its
        // ID. Other rows whose parent has no text there are skipped.
        if (rows.integer(0) == folder)
            visit(entry(rows, 3, folderPath));
        else if (const auto& parent = inside.directory(rows.integer(1)))
            visit(entry(rows, 3, PathTree::Texts::childPath(*parent, rows.text(2))));
    }
}

bool EntryReader::prefersWalk(std::int64_t setID, PathTree::ID folder)
{
    const auto count = [](Query query) { return query.step() ? query.integer(0) : 0; };
    Query entries = database_.query("SELECT count(*) FROM (SELECT 1 FROM change_entries WHERE set_id = ?1 LIMIT ?2)");
    entries.with(setID, countedEntries);
    const std::int64_t entryCount = count(std::move(entries));
    if (entryCount < fewEntries)
        return false;
    Query paths = database_.query("WITH RECURSIVE sub(id) AS (SELECT ?1 UNION ALL SELECT p.id FROM paths p JOIN sub "
                                  "ON p.parent = sub.id LIMIT ?2) SELECT count(*) FROM sub");
    // Both counts stop at a limit. For 1000 entries at most 250 paths are counted: a subtree of
    // 249 is walked, while one of 250 or more reaches the limit and is scanned.
    paths.with(folder, entryCount / 4);
    return count(std::move(paths)) < entryCount / 4;
}

} // namespace corvane
