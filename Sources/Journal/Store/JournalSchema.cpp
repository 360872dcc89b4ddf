/*
 * Checks the layout of a journal database, creates it and converts older ones. `checkVersion` has
 * to come first, since `bringUpToDate` writes to the file and would otherwise alter a store from a
 * newer build. The conversion replaces the text paths of events by nodes of the path tree in one
 * transaction, then compacts the file outside it. Read-only users stop at `isReadable` and
 * `checkVersion`.
 */
#include "Sources/Journal/Store/JournalSchema.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <sqlite3.h>

namespace corvane {

using platform::concat;
using platform::Database;
using platform::Query;

namespace {

// `coverage` has no `store_uuid` here even for a new file: `bringUpToDate` adds it, so new and
// older files take the same way.
constexpr const char* tables = R"(
CREATE TABLE IF NOT EXISTS meta(key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS coverage(scope TEXT NOT NULL, from_id INTEGER NOT NULL, to_id INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS pruned(from_id INTEGER NOT NULL, to_id INTEGER NOT NULL, gen INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS holes(from_id INTEGER NOT NULL, to_id INTEGER, store_uuid TEXT);
CREATE TABLE IF NOT EXISTS nodes(
    id INTEGER PRIMARY KEY,
    parent INTEGER NOT NULL,
    name TEXT NOT NULL,
    UNIQUE(parent, name));)";

// There is no IF NOT EXISTS, as an older table of this name must have been renamed before. One
// event ID may occur with several paths, hence the double key. WITHOUT ROWID stores the rows in
// key order, so a range of IDs is read in one run.
constexpr const char* eventsTable = R"(
CREATE TABLE events(
    event_id INTEGER NOT NULL,
    path_id INTEGER NOT NULL,
    kind INTEGER NOT NULL,
    flags INTEGER NOT NULL,
    file_id INTEGER,
    observed_at REAL NOT NULL,
    source INTEGER NOT NULL,
    PRIMARY KEY(event_id, path_id)) WITHOUT ROWID)";

constexpr const char* eventsByPath = "CREATE INDEX IF NOT EXISTS events_by_path ON events(path_id, event_id)";

bool hasColumn(Database& database, std::string_view table, std::string_view column)
{
    // A table that doesn't exist has no columns, so the answer is false for it too.
    return database.integer("SELECT 1 FROM pragma_table_info(?1) WHERE name = ?2", table, column).has_value();
}

bool isCurrent(Database& database)
{
    // A schema's tables and indexes share one set of names, so a count of 7 means that each of
    // them is there. The check only reads, which spares an up-to-date store the write transaction.
    const auto parts = database.integer("SELECT count(*) FROM sqlite_master WHERE name IN "
                                        "('meta', 'coverage', 'pruned', 'holes', 'nodes', 'events', 'events_by_path')");
    return parts == 7 && hasColumn(database, "coverage", "store_uuid") && hasColumn(database, "events", "path_id");
}

/// Events had their path as text once.
void copyEvents(Database& database, PathTree& tree)
{
    tree.checkGeneration();
    // Reading in ID order lets the new table, which is sorted by ID, grow mostly at its end.
    Query old = database.query(
        "SELECT event_id, path, kind, flags, file_id, observed_at, source FROM events_v1 ORDER BY event_id");
    // Rows with the same event and path would break the primary key and abort the conversion; the
    // first one is kept.
    Query copy = database.query("INSERT OR IGNORE INTO events(event_id, path_id, kind, flags, file_id, observed_at, "
                                "source) VALUES (?, ?, ?, ?, ?, ?, ?)");
    while (old.step()) {
        copy.with(old.integer(0), tree.makeNode(old.text(1)), old.integer(2), old.integer(3), old.optionalInteger(4),
            old.real(5), old.integer(6));
        copy.run();
        copy.again();
    }
}

} // namespace

void JournalSchema::checkVersion(Database& database, std::string_view advice)
{
    if (!database.hasTable("meta"))
        return;
    // A missing or unreadable version counts as 0 and passes.
    const auto version =
        JournalMeta::number(database.text("SELECT value FROM meta WHERE key = 'journal_schema'")).value_or(0);
    if (version > newestSupported)
        database.fail(SQLITE_ERROR,
            concat("journal schema ", version, " is newer than this build supports (", newestSupported, ")", advice));
}

bool JournalSchema::isReadable(Database& database)
{
    // Holes, the prune log and `coverage.store_uuid` aren't required, so an older store can still
    // be opened for reading. Queries that need them fail on such a store.
    return hasColumn(database, "events", "path_id") && database.hasTable("nodes") && database.hasTable("coverage");
}

void JournalSchema::bringUpToDate(Database& database, PathTree& tree)
{
    if (isCurrent(database))
        return;
    bool hadOldEvents = false;
    {
        platform::Transaction transaction(database); // whoever else does the same is done now, or waits
        database.execute(tables);
        // Each part is tested again inside the transaction, because another process may have
        // converted the store since `isCurrent`. Existing coverage is assigned to the event store
        // that `meta` names now, or to none.
        if (!hasColumn(database, "coverage", "store_uuid"))
            database.execute(
                "ALTER TABLE coverage ADD COLUMN store_uuid TEXT;"
                "UPDATE coverage SET store_uuid = (SELECT value FROM meta WHERE key = 'fsevents_store_uuid')");
        // Also true if there is no events table at all; then one is created and nothing copied.
        if (!hasColumn(database, "events", "path_id")) {
            hadOldEvents = database.hasTable("events");
            if (hadOldEvents)
                database.execute("ALTER TABLE events RENAME TO events_v1");
            database.execute(eventsTable);
            if (hadOldEvents) {
                copyEvents(database, tree);
                database.execute("DROP TABLE events_v1");
            }
            // Must stay in this branch: run for every store, it would set versions 3 and 4 back to
            // 2.
            database.execute(concat("INSERT INTO meta(key, value) VALUES ('journal_schema', '", pathIDs,
                "') ON CONFLICT(key) DO UPDATE SET value = excluded.value"));
        }
        // After the old table is gone: it may have had an index of this name.
        database.execute(eventsByPath);
        transaction.commit();
    }
    // Only a dropped table leaves enough free space to be worth compacting. SQLite refuses VACUUM
    // within a transaction, so it has to follow the commit.
    if (!hadOldEvents)
        return;
    try {
        database.execute("VACUUM");
    } catch (const platform::DatabaseError&) {
        // The store is as good as before, only larger.
    }
    database.truncateLog(); // the conversion has gone through it, and a full disk needs the space most
}

void JournalSchema::raiseVersion(Database& database, int version)
{
    // The version is stored as text, and as text "10" would be less than "9", hence the casts. A
    // higher version stays as it is, and a missing row isn't created.
    database
        .query(
            "UPDATE meta SET value = ?1 WHERE key = 'journal_schema' AND CAST(value AS INTEGER) < CAST(?1 AS INTEGER)")
        .with(std::to_string(version))
        .run();
}

} // namespace corvane
