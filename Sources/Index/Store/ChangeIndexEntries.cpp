/*
 * Answers questions about the entries of change sets: those of one set, those below a folder
 * across sets, the history of single paths, and moves. Paths are stored as nodes of a tree, so
 * most lookups first turn a path into a node ID, and a path without a node has no entries. One
 * set's entries pass through forEachEntry, which picks the way to read them; readEntriesBelow
 * collects and sorts them. Queries run under a Reading, and history and moves take complete sets
 * only.
 */
#include "Sources/Index/Store/ChangeIndexStore.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Index/Store/EntryReader.h"
#include "Sources/Index/Store/SetRows.h"
#include "Sources/Index/SubtreeChanges.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>

namespace corvane {

using platform::concat;
using platform::Query;

// MARK: Entries of one set

std::vector<ChangeEntry> ChangeIndexStore::checkedEntries(std::int64_t setID)
{
    return readEntriesBelow(setID, {.includesUnitContents = true}, std::nullopt);
}

std::vector<ChangeEntry> ChangeIndexStore::readEntries(std::int64_t setID)
{
    // An empty answer can mean a set without entries or a failed read; checkedEntries tells them
    // apart by throwing.
    try {
        return checkedEntries(setID);
    } catch (const StoreError&) {
        return {};
    }
}

std::vector<ChangeEntry> ChangeIndexStore::readEntriesBelow(
    std::int64_t setID, const EntryFilter& filter, const std::optional<std::string>& folder, EntryPlan plan)
{
    std::vector<ChangeEntry> entries;
    forEachEntry(
        setID, filter, folder, [&entries](ChangeEntry&& entry) { entries.push_back(std::move(entry)); }, plan);
    // The ways of reading a set need not deliver in path order, and filteredEntries cuts its
    // result by this order.
    sortByPath(entries, &ChangeEntry::path);
    return entries;
}

// Promises no order. The visitor runs while the Reading is held, so a slow one prolongs it.
void ChangeIndexStore::forEachEntry(std::int64_t setID, const EntryFilter& filter,
    const std::optional<std::string>& folder, const std::function<void(ChangeEntry&&)>& visit, EntryPlan plan)
{
    const Reading reading(*this);
    EntryReader reader(database_, tree_);
    const std::string condition = filter.condition();
    if (!folder)
        return reader.all(setID, condition, visit);
    const std::optional<PathTree::ID> id = tree_.nodeID(*folder);
    if (!id)
        return;
    // The reader weighs the two ways only for the cheapest plan; the other plans force one.
    const bool walks = plan == EntryPlan::cheapest ? reader.prefersWalk(setID, *id) : plan == EntryPlan::walkFolder;
    if (walks)
        reader.walk(setID, condition, *id, *folder, visit);
    else
        reader.scan(setID, condition, *id, *folder, visit);
}

std::vector<ChangeEntry> ChangeIndexStore::filteredEntries(std::int64_t setID, const EntryFilter& filter,
    const std::optional<std::string>& folder, std::int64_t limit, EntryPlan plan)
{
    if (limit < 1)
        return {};
    std::optional<std::string> path;
    if (folder)
        path = JournalPath::normalize(*folder);
    // The root covers the whole set, so it is treated as no folder and needs no node lookup.
    if (path == "/")
        path.reset();
    std::vector<ChangeEntry> entries = readEntriesBelow(setID, filter, path, plan);
    // The limit applies after all matching entries are read and sorted, so it bounds the answer,
    // not the work. With a limit of 2, the first two paths in order remain.
    if (static_cast<std::int64_t>(entries.size()) > limit)
        entries.erase(entries.begin() + limit, entries.end());
    return entries;
}

// MARK: Entries of all sets

std::optional<std::map<std::int64_t, ChangeIndexStore::SubtreeChange>> ChangeIndexStore::subtreeChanges(
    const std::string& folder, std::int64_t limit)
{
    // An unknown folder answers an empty map, while nothing at all means that too many paths lie
    // below it. The folder's own entries don't count, as the recursion starts at its children.
    const Reading reading(*this);
    std::map<std::int64_t, SubtreeChange> changes;
    const std::optional<PathTree::ID> id = tree_.nodeID(folder);
    if (!id)
        return changes;
    if (limit != noLimit) {
        // Counts at most one path beyond the limit, so a huge folder is given up early. With a
        // limit of 1000 the recursion ends at 1001 paths and the answer is nothing; exactly 1000
        // go on to the full query.
        Query count = database_.query("WITH RECURSIVE sub(id) AS (SELECT id FROM paths WHERE parent = ?1 "
                                      "UNION ALL SELECT p.id FROM paths p JOIN sub ON p.parent = sub.id LIMIT ?2) "
                                      "SELECT count(*) FROM sub");
        if (count.with(*id, limit + 1).step() && count.integer(0) > limit)
            return std::nullopt;
    }
    // SQLite keeps the written order of a CROSS JOIN, so entries are looked up from the paths
    // below the folder. Each MAX over a condition asks whether any entry of the set meets it: a
    // certain entry with bit 16 and a certain one without it make both true. Entries with bit 256
    // are left out.
    Query rows = database_.query(
        "WITH RECURSIVE sub(id) AS (SELECT id FROM paths WHERE parent = ?1 "
        "UNION ALL SELECT p.id FROM paths p JOIN sub ON p.parent = sub.id) "
        "SELECT e.set_id, MAX(e.certain != 0 AND (e.evidence & 16) = 0), MAX((e.evidence & 16) != 0) "
        "FROM sub CROSS JOIN change_entries e ON e.path_id = sub.id "
        "WHERE e.change IN ('added','modified','removed') AND (e.evidence & 256) = 0 GROUP BY e.set_id");
    for (rows.with(*id); rows.step();)
        changes[rows.integer(0)] = {rows.integer(1) != 0, rows.integer(2) != 0};
    return changes;
}

std::vector<ChangeIndexStore::HistoryEntry> ChangeIndexStore::historyEntries(const std::vector<std::string>& paths)
{
    std::vector<HistoryEntry> history;
    if (paths.empty())
        return history;
    const Reading reading(*this);
    EntryReader reader(database_, tree_);
    // The set drops repeated paths, which would otherwise yield their history twice.
    for (const std::string& path : std::set<std::string>(paths.begin(), paths.end())) {
        const std::optional<PathTree::ID> id = tree_.nodeID(path);
        if (!id)
            continue;
        Query rows = database_.query(concat("SELECT ", SetRows::columns, ", ", EntryReader::columns,
            " FROM change_entries e JOIN change_sets s ON s.id = e.set_id ", EntryReader::movedFrom,
            "WHERE e.path_id = ?1 AND s.status = 'complete'"));
        // The entry's columns follow those of the set in the SELECT, hence the offset by
        // SetRows::columnCount.
        for (rows.with(*id); rows.step();)
            history.push_back({SetRows::record(rows), reader.entry(rows, SetRows::columnCount, path)});
    }
    std::ranges::stable_sort(history, {},
        [](const HistoryEntry& item) { return std::tie(item.set.newerKey, item.set.scope, item.entry.path); });
    return history;
}

std::vector<ChangeIndexStore::PathHistoryEntry> ChangeIndexStore::pathHistory(const std::string& path)
{
    std::vector<PathHistoryEntry> history;
    try {
        for (HistoryEntry& item : historyEntries({path}))
            history.push_back(
                {std::move(item.set.newer), std::move(item.set.scope), item.set.boundary, std::move(item.entry)});
    } catch (const StoreError&) {
        history.clear();
    }
    return history;
}

std::vector<ChangeIndexStore::MovedPath> ChangeIndexStore::moves()
{
    const Reading reading(*this);
    PathTree::Texts texts(tree_);
    std::vector<MovedPath> moves;
    Query rows = database_.query("SELECT e.moved_from_id, e.path_id, s.newer_key, e.is_dir FROM change_entries e "
                                 "JOIN change_sets s ON s.id = e.set_id "
                                 "WHERE e.moved_from_id IS NOT NULL AND s.status = 'complete'");
    while (rows.step()) {
        const auto& from = texts.directory(rows.integer(0));
        const auto& path = texts.directory(rows.integer(1));
        // A move is listed only if both ends still have a path text.
        if (from && path)
            moves.push_back({*from, *path, rows.integer(2), rows.integer(3) != 0});
    }
    return moves;
}

std::set<std::string> ChangeIndexStore::pathsWithHistory(const std::vector<std::string>& paths)
{
    constexpr std::size_t batch = 500; // others get at the store in between
    std::set<std::string> known;
    // Each batch takes a Reading of its own: 1200 paths are read as 500, 500 and 200. The index
    // may change between batches, so the answer need not show one single moment.
    for (std::size_t start = 0; start < paths.size(); start += batch) {
        const Reading reading(*this);
        for (std::size_t index = start; index < std::min(start + batch, paths.size()); ++index) {
            if (hasHistory(reading, paths[index]))
                known.insert(paths[index]);
        }
    }
    return known;
}

// The unnamed parameter makes the caller hold a Reading. Backup reads are asked first because they
// are stored by path text and can exist for a path that has no node.
bool ChangeIndexStore::hasHistory(const Reading&, const std::string& path)
{
    if (database_.query("SELECT 1 FROM backup_reads WHERE path = ?1 LIMIT 1").with(path).step())
        return true;
    const std::optional<PathTree::ID> id = tree_.nodeID(path);
    if (!id)
        return false;
    const bool isChanged = database_
                               .query("SELECT 1 FROM change_entries e JOIN change_sets s ON s.id = e.set_id "
                                      "WHERE e.path_id = ?1 AND s.status = 'complete' LIMIT 1")
                               .with(*id)
                               .step();
    // A package counts as changed when something inside it did; for other folders only their own
    // entries count.
    return isChanged || (isPackageExtension(platform::paths::lastComponent(path)) && subtreeHasChanges(database_, *id));
}

// MARK: Search

std::vector<PathMatch> ChangeIndexStore::searchPaths(
    const std::vector<std::string>& forms, const std::optional<std::string>& after, std::int64_t limit)
{
    const Reading reading(*this);
    return search_.find(forms, after, limit, searchLimits);
}

std::vector<std::string> ChangeIndexStore::searchPathStrings(const std::string& text, std::int64_t limit)
{
    std::vector<std::string> paths;
    for (PathMatch& match : searchPaths({text}, std::nullopt, limit))
        paths.push_back(std::move(match.path));
    return paths;
}

} // namespace corvane
