/*
 * Brings the schema of the change index up to currentVersion in short transactions, each of which
 * reads the stored state again, so that several processes can work on one file and an interrupted
 * run can go on later. run applies the scripts up to convertedVersion; convertEntries then copies
 * the entries in chunks to a table with path IDs, while triggers note the sets that are written
 * meanwhile. The last chunk swaps the tables and sets the version. The old table stays until
 * dropOldEntries empties it, after which vacuum can give the freed pages back.
 */
#include "Sources/Index/Store/IndexMigration.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/IndexMeta.h"
#include "Sources/Index/Store/PathNames.h"

#include <algorithm>
#include <chrono>
#include <sqlite3.h>
#include <thread>

namespace corvane {

using platform::concat;
using platform::Query;
using platform::Transaction;

namespace {

constexpr std::int64_t convertedVersion = IndexMigration::currentVersion - 1; // the last one with paths as texts
// Keys in index_meta for the last copied entry. The swap script deletes them by the same literal
// names, so a change here has to be made there too.
constexpr const char* cursorSet = "v7_cursor_set";
constexpr const char* cursorPath = "v7_cursor_path";

/// The step to version 1 and those after it, as far as a script does them.
constexpr const char* scripts[] = {
    R"(
CREATE TABLE backups(
    key INTEGER PRIMARY KEY, name TEXT NOT NULL, root TEXT NOT NULL, date REAL, snapshot_date REAL, volume_folder TEXT,
    last_event_id INTEGER, store_uuid TEXT);
CREATE TABLE change_sets(
    id INTEGER PRIMARY KEY, scope TEXT NOT NULL, older_key INTEGER NOT NULL, newer_key INTEGER NOT NULL,
    older TEXT NOT NULL, newer TEXT NOT NULL, newer_date REAL, lower_id INTEGER, upper_id INTEGER,
    boundary TEXT NOT NULL, method TEXT, status TEXT NOT NULL, rescan TEXT NOT NULL, built_at REAL NOT NULL, note TEXT,
    entry_count INTEGER NOT NULL DEFAULT 0, UNIQUE(scope, newer_key));
CREATE TABLE change_entries(
    set_id INTEGER NOT NULL, path TEXT NOT NULL, change TEXT NOT NULL, is_dir INTEGER NOT NULL, unit INTEGER NOT NULL,
    older_state TEXT, newer_state TEXT, older_basis TEXT, newer_basis TEXT, certain INTEGER NOT NULL,
    evidence INTEGER NOT NULL, moved_from TEXT, PRIMARY KEY(set_id, path)) WITHOUT ROWID;
CREATE INDEX change_entries_path ON change_entries(path, set_id);
CREATE TABLE boundary_samples(
    at REAL NOT NULL, event_id INTEGER NOT NULL, store_uuid TEXT NOT NULL, backup_running INTEGER NOT NULL);
CREATE INDEX boundary_samples_at ON boundary_samples(at);
)",
    R"(
ALTER TABLE backups ADD COLUMN boundary_source TEXT NOT NULL DEFAULT 'xattr';
ALTER TABLE backups ADD COLUMN estimate_low INTEGER;
)",
    R"(
CREATE TABLE backup_reads(
    path TEXT NOT NULL, backup_key INTEGER NOT NULL, read_path TEXT NOT NULL, state TEXT NOT NULL, size INTEGER,
    mtime_ns INTEGER, ino INTEGER, source TEXT NOT NULL, read_at REAL NOT NULL,
    PRIMARY KEY(path, backup_key)) WITHOUT ROWID;
CREATE INDEX backup_reads_key ON backup_reads(backup_key);
)",
    "", // `dropReadsOfPlaceholders`; reads may say 'dataless' from here on
    R"(
CREATE TABLE oldest_backups(
    observed_at REAL NOT NULL, destination TEXT NOT NULL, oldest REAL NOT NULL, previous REAL, previous_seen_at REAL,
    backup_count INTEGER NOT NULL, oldest_dates TEXT NOT NULL, previous_dates TEXT NOT NULL);
CREATE INDEX oldest_backups_destination ON oldest_backups(destination, observed_at);
CREATE TABLE oldest_backup_checks(
    destination TEXT PRIMARY KEY, confirmed_at REAL NOT NULL, oldest REAL NOT NULL, oldest_dates TEXT NOT NULL);
)",
    "", // sets may be made by scans from here on, with the evidence bits that go with it
};
// scripts[version - 1] leads to a version, so a step without SQL still needs its empty entry, or
// later scripts would run for the wrong version.
static_assert(std::size(scripts) == convertedVersion);

/// Sets whose old entries change between two chunks are copied again; other processes may still write them.
constexpr const char* preparation = R"(
CREATE TABLE IF NOT EXISTS index_meta(key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS paths(
    id INTEGER PRIMARY KEY, parent INTEGER NOT NULL, name TEXT NOT NULL, UNIQUE(parent, name));
CREATE TABLE IF NOT EXISTS paths_gc(id INTEGER PRIMARY KEY);
CREATE TABLE IF NOT EXISTS change_entries_v7(
    set_id INTEGER NOT NULL, path_id INTEGER NOT NULL, change TEXT NOT NULL, is_dir INTEGER NOT NULL,
    unit INTEGER NOT NULL, older_state TEXT, newer_state TEXT, older_basis TEXT, newer_basis TEXT,
    certain INTEGER NOT NULL, evidence INTEGER NOT NULL, moved_from_id INTEGER,
    PRIMARY KEY(set_id, path_id)) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS change_entries_by_path ON change_entries_v7(path_id, set_id);
CREATE INDEX IF NOT EXISTS change_entries_moved ON change_entries_v7(moved_from_id) WHERE moved_from_id IS NOT NULL;
CREATE TABLE IF NOT EXISTS v7_dirty_sets(set_id INTEGER PRIMARY KEY);
CREATE TRIGGER IF NOT EXISTS v7_dirty_insert AFTER INSERT ON change_entries BEGIN
    INSERT OR IGNORE INTO v7_dirty_sets(set_id) VALUES (new.set_id); END;
CREATE TRIGGER IF NOT EXISTS v7_dirty_delete AFTER DELETE ON change_entries BEGIN
    INSERT OR IGNORE INTO v7_dirty_sets(set_id) VALUES (old.set_id); END;
CREATE TRIGGER IF NOT EXISTS v7_dirty_update AFTER UPDATE ON change_entries BEGIN
    INSERT OR IGNORE INTO v7_dirty_sets(set_id) VALUES (old.set_id);
    INSERT OR IGNORE INTO v7_dirty_sets(set_id) VALUES (new.set_id); END;
)";

// Triggers follow a renamed table. If the delete trigger stayed, dropChunk's deletions from
// change_entries_v6 would fire it and fail, since v7_dirty_sets is gone. The old table has to be
// renamed first to free its name for the new one.
constexpr const char* swap = R"(
DROP TRIGGER IF EXISTS v7_dirty_insert;
DROP TRIGGER IF EXISTS v7_dirty_delete;
DROP TRIGGER IF EXISTS v7_dirty_update;
DROP TABLE IF EXISTS v7_dirty_sets;
ALTER TABLE change_entries RENAME TO change_entries_v6;
ALTER TABLE change_entries_v7 RENAME TO change_entries;
DELETE FROM index_meta WHERE key IN ('v7_cursor_set', 'v7_cursor_path');
)";

} // namespace

// Measures from its construction. It is declared before the Transaction and reports after the
// commit, so both the start and the commit count; if something throws in between, nothing is
// reported.
class IndexMigration::Timing {
public:
    explicit Timing(const IndexMigrationOptions& options) : options_(options) {}

    void report(std::string_view label) const
    {
        if (options_.onTransaction)
            options_.onTransaction(label, std::chrono::duration<double>(Moment::now() - start_).count());
    }

private:
    using Moment = std::chrono::steady_clock;
    const IndexMigrationOptions& options_;
    Moment::time_point start_ = Moment::now();
};

void IndexMigration::run()
{
    database_.execute("CREATE TABLE IF NOT EXISTS index_schema(component TEXT PRIMARY KEY, version INTEGER NOT NULL)");
    // Each pass does one step at most. From version 4, the passes run step 5, run step 6, then
    // read 6 and convert, and finally read 7 and return. The conversion starts only after the
    // commit, because convertChunk opens transactions of its own.
    while (true) {
        Transaction transaction(database_);
        const std::int64_t version = storedVersion();
        if (version > currentVersion)
            database_.fail(
                SQLITE_ERROR, concat("schema version ", version, " is newer than this build (", currentVersion, ")"));
        if (version < 0)
            database_.fail(SQLITE_ERROR, concat("schema version ", version, " is unknown"));
        if (version < convertedVersion)
            runStep(version + 1);
        transaction.commit();
        if (version == currentVersion)
            return;
        if (version == convertedVersion)
            convertEntries();
    }
}

std::int64_t IndexMigration::storedVersion()
{
    // A new file has no row yet and counts as version 0, so all scripts run.
    return database_.integer("SELECT version FROM index_schema WHERE component = 'change_index'").value_or(0);
}

void IndexMigration::setVersion(std::int64_t version)
{
    database_
        .query("INSERT INTO index_schema(component, version) VALUES ('change_index', ?1) "
               "ON CONFLICT(component) DO UPDATE SET version = excluded.version")
        .with(version)
        .run();
}

void IndexMigration::runStep(std::int64_t version)
{
    // The script and the new version number share the caller's transaction, so a failure undoes
    // both and the step is repeated as a whole.
    database_.execute(scripts[version - 1]);
    if (version == 4)
        dropReadsOfPlaceholders();
    setVersion(version);
}

/// Earlier versions took cloud placeholders in local snapshots for files with their content.
void IndexMigration::dropReadsOfPlaceholders()
{
    const std::string home = platform::folders::home();
    // A position of 1 means that the path begins with the folder: with the home /Users/me,
    // /Users/me/Desktop/a matches and /Volumes/B/Users/me/Desktop/a doesn't. The last test also
    // drops reads of paths that some other read found absent; the absent reads themselves stay.
    database_
        .query("DELETE FROM backup_reads WHERE source IN ('localSnapshot', 'assumed') AND state != 'absent' AND ("
               "instr(path, '/Library/Mobile Documents/') > 0 OR instr(path, '/Library/CloudStorage/') > 0 "
               "OR instr(path, ?1) = 1 OR instr(path, ?2) = 1 "
               "OR path IN (SELECT path FROM backup_reads WHERE state = 'absent'))")
        .with(home + "/Desktop/", home + "/Documents/")
        .run();
}

// MARK: Conversion to paths by ID

void IndexMigration::convertEntries()
{
    for (std::int64_t chunks = 1; !convertChunk(); ++chunks) {
        // The chunks so far are committed, so the next run resumes behind the cursor. The pause
        // falls between transactions, which lets other connections write.
        if (chunks == options_.stopAfterChunks)
            database_.fail(SQLITE_INTERRUPT, concat("migration stopped after ", chunks, " chunks (test)"));
        pause(options_.pause);
    }
}

/// True when there is nothing more to convert, here or because another process has finished.
bool IndexMigration::convertChunk()
{
    const Timing timing(options_);
    Transaction transaction(database_);
    if (storedVersion() != convertedVersion) {
        transaction.commit();
        return true;
    }
    // The entries already have path IDs, so only the version number is behind.
    if (hasColumn("change_entries", "path_id")) {
        setVersion(currentVersion);
        transaction.commit();
        return true;
    }
    // Repeated for each chunk, hence IF NOT EXISTS. The triggers have to exist before the first
    // entry is copied, or a change between two chunks would go unnoticed.
    database_.execute(preparation);
    if (options_.nameIndex && PathNames::isAvailable())
        PathNames::create(database_);
    tree_.checkGeneration();
    // Read before copyEntries adds paths, so that fill gets the highest ID from before this chunk.
    const PathTree::ID last = database_.integer("SELECT coalesce(max(id), 0) FROM paths").value_or(0);
    const bool isFinished = copyEntries();
    PathNames::fill(database_, last);
    // Swapping in the transaction of the last copy leaves no gap in which another process could
    // change an entry that is already copied.
    if (isFinished) {
        database_.execute(swap);
        setVersion(currentVersion);
    }
    transaction.commit();
    timing.report(isFinished ? "copy and swap" : "copy");
    return isFinished;
}

/// Takes back the copies of sets that were changed meanwhile; the first of them, if any.
std::optional<std::int64_t> IndexMigration::discardChangedSets()
{
    const std::optional<std::int64_t> first = database_.integer("SELECT min(set_id) FROM v7_dirty_sets");
    // The path IDs are saved as candidates for collection before the rows that hold them are
    // deleted. The list of changed sets is emptied last, as the statements before it read it. A
    // changed set that wasn't copied yet has nothing to delete.
    if (first)
        database_.execute("INSERT OR IGNORE INTO paths_gc(id) "
                          "SELECT path_id FROM change_entries_v7 WHERE set_id IN (SELECT set_id FROM v7_dirty_sets) "
                          "UNION ALL SELECT moved_from_id FROM change_entries_v7 "
                          "WHERE set_id IN (SELECT set_id FROM v7_dirty_sets) AND moved_from_id IS NOT NULL;"
                          "DELETE FROM change_entries_v7 WHERE set_id IN (SELECT set_id FROM v7_dirty_sets);"
                          "DELETE FROM v7_dirty_sets");
    return first;
}

/// Copies the entries behind the cursor, up to a chunk of them; true when there are no more.
bool IndexMigration::copyEntries()
{
    std::int64_t set = 0;
    std::optional<std::string> path = IndexMeta::value(database_, cursorPath);
    const bool hasCursor = platform::parseNumber(IndexMeta::value(database_, cursorSet).value_or(""), set);
    const std::optional<std::int64_t> changed = discardChangedSets();
    // A changed set at or before the cursor moves it back to that set's beginning. With the cursor
    // in set 7 and set 5 changed, copying restarts at 5; set 6 and the copied part of 7 are read
    // again, which OR REPLACE allows. A changed set behind the cursor is reached anyway.
    if (hasCursor && changed && *changed <= set) {
        set = *changed;
        path.reset();
    }

    constexpr std::string_view columns =
        "SELECT set_id, path, change, is_dir, unit, older_state, newer_state, older_basis, newer_basis, certain, "
        "evidence, moved_from FROM change_entries ";
    // Without a path the cursor stands at the beginning of a set, which therefore has to be
    // included. Parameters are bound below only if the condition contains them.
    const std::string condition = !hasCursor ? "" : path ? "WHERE (set_id, path) > (?2, ?3) " : "WHERE set_id >= ?2 ";
    // At least 1, because with a limit of 0 the final comparison would never be true and the
    // conversion wouldn't end.
    const std::int64_t limit = std::max<std::int64_t>(options_.chunkRows, 1);
    Query rows = database_.query(concat(columns, condition, "ORDER BY set_id, path LIMIT ?1"));
    rows.bind(1, limit);
    if (hasCursor)
        rows.bind(2, set);
    if (hasCursor && path)
        rows.bind(3, *path);

    Query insert = database_.query("INSERT OR REPLACE INTO change_entries_v7(set_id, path_id, change, is_dir, unit, "
                                   "older_state, newer_state, older_basis, newer_basis, certain, evidence, "
                                   "moved_from_id) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12)");
    std::int64_t copied = 0;
    for (; rows.step(); ++copied) {
        set = rows.integer(0);
        path = rows.string(1);
        insert.again().bind(1, set).bind(2, tree_.makeNode(*path));
        // Columns count from 0 and parameters from 1, so columns 2 to 10 go to ?3 to ?11. Columns
        // 1 and 11 are texts that makeNode turns into IDs.
        for (int column = 2; column < 11; ++column)
            insert.bindValue(column + 1, rows, column);
        // Otherwise ?12 stays unbound and so NULL, which relies on again() having dropped the
        // previous row's value.
        if (!rows.isNull(11))
            insert.bind(12, tree_.makeNode(rows.text(11)));
        insert.run();
    }
    if (hasCursor || copied > 0) {
        IndexMeta::setValue(database_, cursorSet, concat(set));
        IndexMeta::setValue(database_, cursorPath, path);
    }
    // With a limit of 1000 and exactly 1000 entries left, this is false, and one more chunk copies
    // nothing and finishes.
    return copied < limit;
}

// MARK: Afterwards

bool IndexMigration::dropOldEntries()
{
    if (!database_.hasTable("change_entries_v6"))
        return false;
    while (!dropChunk())
        pause(options_.pause);
    return true;
}

bool IndexMigration::dropChunk()
{
    const Timing timing(options_);
    Transaction transaction(database_);
    bool isDropped = !database_.hasTable("change_entries_v6"); // by another process
    if (!isDropped) {
        // The table has no rowid, so rows are chosen by their key, in the order of the index on
        // path and set. The limit is at least 1: with 0 nothing would be deleted, and the check
        // below would take a full table for an empty one.
        database_
            .query("DELETE FROM change_entries_v6 WHERE (path, set_id) IN "
                   "(SELECT path, set_id FROM change_entries_v6 ORDER BY path, set_id LIMIT ?1)")
            .with(std::max<std::int64_t>(options_.cleanupRows, 1))
            .run();
        // With 2500 rows and a limit of 1000, three chunks delete 1000, 1000 and 500; the fourth
        // finds none and drops the table.
        isDropped = database_.changes() == 0;
        if (isDropped)
            database_.execute("DROP TABLE change_entries_v6");
    }
    transaction.commit();
    timing.report(isDropped ? "drop old table" : "delete old entries");
    return isDropped;
}

void IndexMigration::vacuum()
{
    constexpr std::int64_t incremental = 2;
    if (database_.integer("PRAGMA auto_vacuum") != incremental)
        return;
    // SQLite takes a page count below 1 as the whole free list, which would undo the division into
    // steps.
    const std::string step = concat("PRAGMA incremental_vacuum(", std::max<std::int64_t>(options_.vacuumPages, 1), ")");
    std::int64_t free = database_.integer("PRAGMA freelist_count").value_or(0);
    while (free > 0) {
        const Timing timing(options_);
        database_.execute(step);
        timing.report("incremental vacuum");
        const std::int64_t left = database_.integer("PRAGMA freelist_count").value_or(0);
        // Ends the loop when a step gains nothing, for instance because other connections free
        // pages as fast. With 2500 free pages and steps of 1000, the count normally goes to 1500,
        // 500 and 0.
        if (left >= free)
            return;
        free = left;
        if (free > 0)
            pause(options_.pause / 2);
    }
}

bool IndexMigration::hasColumn(std::string_view table, std::string_view column)
{
    return database_.query("SELECT 1 FROM pragma_table_info(?1) WHERE name = ?2").with(table, column).step();
}

void IndexMigration::pause(double seconds) const
{
    if (seconds > 0)
        std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
}

} // namespace corvane
