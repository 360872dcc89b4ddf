/*
 * Checks that opening a store turns an index file of an older layout into the current one without
 * losing or altering its entries. The fixture writes old files with plain SQL and keeps in content
 * what they ought to hold; expectContent then compares the migrated store with it. In between, the
 * tests stop the migration after some chunks, kill its process, or let old builds and a second
 * migration run beside it. Old sets can be written only until the tables are swapped, and
 * writeOldSet records a set just when it was written, which keeps content and file in step.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Index/Store/PathNames.h"
#include "Tests/Sources/Index/IndexTest.h"

#include <chrono>
#include <filesystem>
#include <sqlite3.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace corvane {

using platform::concat;
using platform::Database;
using testing::ElementsAre;

namespace {

/// A file as the last version before paths had IDs of their own left it.
constexpr const char* oldIndex = R"(
PRAGMA auto_vacuum = INCREMENTAL; PRAGMA journal_mode = WAL;
CREATE TABLE index_schema(component TEXT PRIMARY KEY, version INTEGER NOT NULL);
INSERT INTO index_schema VALUES ('change_index', 6);
CREATE TABLE backups(key INTEGER PRIMARY KEY, name TEXT NOT NULL, root TEXT NOT NULL, date REAL, snapshot_date REAL,
    volume_folder TEXT, last_event_id INTEGER, store_uuid TEXT, boundary_source TEXT NOT NULL DEFAULT 'xattr',
    estimate_low INTEGER);
CREATE TABLE change_sets(id INTEGER PRIMARY KEY, scope TEXT NOT NULL, older_key INTEGER NOT NULL,
    newer_key INTEGER NOT NULL, older TEXT NOT NULL, newer TEXT NOT NULL, newer_date REAL, lower_id INTEGER,
    upper_id INTEGER, boundary TEXT NOT NULL, method TEXT, status TEXT NOT NULL, rescan TEXT NOT NULL,
    built_at REAL NOT NULL, note TEXT, entry_count INTEGER NOT NULL DEFAULT 0, UNIQUE(scope, newer_key));
CREATE TABLE change_entries(set_id INTEGER NOT NULL, path TEXT NOT NULL, change TEXT NOT NULL, is_dir INTEGER NOT NULL,
    unit INTEGER NOT NULL, older_state TEXT, newer_state TEXT, older_basis TEXT, newer_basis TEXT,
    certain INTEGER NOT NULL, evidence INTEGER NOT NULL, moved_from TEXT, PRIMARY KEY(set_id, path)) WITHOUT ROWID;
CREATE INDEX change_entries_path ON change_entries(path, set_id);
CREATE TABLE boundary_samples(at REAL NOT NULL, event_id INTEGER NOT NULL, store_uuid TEXT NOT NULL,
    backup_running INTEGER NOT NULL);
CREATE INDEX boundary_samples_at ON boundary_samples(at);
CREATE TABLE backup_reads(path TEXT NOT NULL, backup_key INTEGER NOT NULL, read_path TEXT NOT NULL,
    state TEXT NOT NULL, size INTEGER, mtime_ns INTEGER, ino INTEGER, source TEXT NOT NULL, read_at REAL NOT NULL,
    PRIMARY KEY(path, backup_key)) WITHOUT ROWID;
CREATE INDEX backup_reads_key ON backup_reads(backup_key);
CREATE TABLE oldest_backups(observed_at REAL NOT NULL, destination TEXT NOT NULL, oldest REAL NOT NULL, previous REAL,
    previous_seen_at REAL, backup_count INTEGER NOT NULL, oldest_dates TEXT NOT NULL, previous_dates TEXT NOT NULL);
CREATE INDEX oldest_backups_destination ON oldest_backups(destination, observed_at);
CREATE TABLE oldest_backup_checks(destination TEXT PRIMARY KEY, confirmed_at REAL NOT NULL, oldest REAL NOT NULL,
    oldest_dates TEXT NOT NULL);
)";

/// What an entry of the old index is checked by: its path and the path that it moved from.
using Content = std::map<std::int64_t, std::map<std::string, std::string>>; // by set

} // namespace

struct MigrationTest : IndexTest {
    // A set with an empty map is still checked and must come back without entries. An empty string
    // as value means that the entry didn't move.
    Content content;

    /// Writes a set like an old build, in one transaction; false when the file isn't an old one any more.
    bool writeOldSet(std::int64_t id, const std::map<std::string, std::string>& entries)
    {
        Database database = raw();
        platform::Transaction transaction(database);
        // The column is looked for inside the transaction, so the layout that was checked is the
        // one that is written to. A missing table counts 0 as well; content then stays as it was.
        if (database.integer("SELECT count(*) FROM pragma_table_info('change_entries') WHERE name = 'path'") != 1)
            return false;
        database
            .query("INSERT OR REPLACE INTO change_sets VALUES (?1, '/home', ?1, ?1 + 1, 'a', 'b', NULL, NULL, NULL, "
                   "'exact', 'journal', 'complete', 'none', 5, NULL, 0)")
            .with(id)
            .run();
        // Replacing the row in change_sets leaves the old entries alone, as no foreign key ties
        // the tables. Without this they would stay, or collide on (set_id, path).
        database.query("DELETE FROM change_entries WHERE set_id = ?1").with(id).run();
        for (const auto& [path, from] : entries)
            database
                .query("INSERT INTO change_entries VALUES (?1, ?2, 'added', 0, 0, 'absent', 'file', 'live', 'live', 1, "
                       "1, nullif(?3, ''))")
                .with(id, path, from)
                .run();
        transaction.commit();
        // Recorded after the commit, so a write that throws doesn't become something that the
        // migrated file is expected to hold.
        content[id] = entries;
        return true;
    }

    // Makes nine entries in three sets. Tests count on the nine, and on ID 3 being free for a set
    // that appears in the middle of a migration.
    void makeOldFile()
    {
        content.clear();
        raw().execute(oldIndex);
        writeOldSet(1, {{"/home/a", ""}, {"/home/b/c", "/home/old/c"}, {"/home/b/d", ""}});
        // Paths are bytes and needn't be valid UTF-8: one has stray bytes, and one origin ends
        // inside a character. The literal is split before the e because the hex escape would take
        // that letter as another digit.
        writeOldSet(2, {{"/home/b/c", ""},
                           {"/home/Gr\xc3\xbc\xc3\x9f"
                            "e",
                               ""},
                           {"/home/raw \xff\xfe", "/home/\xe2\x82"}});
        writeOldSet(4, {{"/home/b/d", "/home/b/c"}, {"relative", ""}, {"/", ""}});
    }

    // This is more than a check: it removes unused paths from the file before it counts what is
    // left.
    void expectContent(ChangeIndexStore& store)
    {
        for (const auto& [id, expected] : content) {
            std::map<std::string, std::string> found;
            for (const ChangeEntry& item : store.checkedEntries(id)) {
                found[item.path] = item.movedFrom.value_or("");
                EXPECT_EQ(item.change, Change::added);
                EXPECT_EQ(item.newerBasis, StateBasis::live);
            }
            EXPECT_EQ(found, expected) << "set " << id;
        }
        // Nothing else is left: no path without a use, no name without a path.
        store.collectUnusedPaths(); // an opening that died may have left some
        // The expected tree is each path and origin with its parents, counted once: "/home/b/c"
        // adds "/home/b" and "/home". The root "" is there from the start.
        std::set<std::string> nodes = {""};
        for (const auto& [id, entries] : content) {
            for (const auto& [path, from] : entries) {
                for (std::string text : {path, from}) {
                    while (!text.empty()) {
                        nodes.insert(text);
                        // A text without a slash goes straight to the root, since rfind would give
                        // npos there and resize would throw.
                        text.resize(text.find('/') == text.npos ? 0 : text.rfind('/'));
                    }
                }
            }
        }
        EXPECT_EQ(store.pathCount(), static_cast<std::int64_t>(nodes.size()));
        Database database = raw();
        EXPECT_EQ(database.integer("SELECT count(*) FROM sqlite_master WHERE name LIKE '%v6' OR name LIKE 'v7%'"), 0);
        EXPECT_EQ(database.integer("SELECT count(*) FROM index_meta WHERE key LIKE 'v7%'"), 0);
        EXPECT_EQ(database.integer("SELECT count(*) FROM path_names"), store.pathCount());
        EXPECT_EQ(database.text("PRAGMA integrity_check"), "ok");
    }
};

TEST_F(MigrationTest, KeepsEveryEntryWithItsBytes)
{
    for (const std::int64_t chunkRows : {0, 3, 9, 20'000}) {
        makeOldFile();
        std::vector<std::string> transactions;
        ChangeIndexStore store(
            file, {.chunkRows = chunkRows,
                      .cleanupRows = 4,
                      .pause = 0,
                      .onTransaction = [&](std::string_view label, double) { transactions.emplace_back(label); }});
        expectContent(store);
        const auto copies = std::ranges::count(transactions, "copy");
        // Full chunks are labelled "copy", and the rest goes along with the swap. Nine rows give 9
        // copies at size 1, 3 at size 3, 1 at size 9 and none at 20'000. Size 0 has to behave like
        // 1.
        EXPECT_EQ(copies, 9 / std::max<std::int64_t>(chunkRows, 1));
        EXPECT_EQ(std::ranges::count(transactions, "copy and swap"), 1);
        // Nine old rows in steps of 4 are 4, 4 and 1.
        EXPECT_EQ(std::ranges::count(transactions, "delete old entries"), 3);
        std::filesystem::remove(file);
    }
}

TEST_F(MigrationTest, GoesOnWhereItStoppedAndTakesOverWhatChangedMeanwhile)
{
    makeOldFile();
    // Three chunks of 2 rows take 6 of the 9 entries, so the stop comes before the swap and old
    // sets can still be written.
    const IndexMigrationOptions stopping{.chunkRows = 2, .pause = 0, .stopAfterChunks = 3};
    try {
        ChangeIndexStore store(file, stopping);
        FAIL();
    } catch (const ChangeIndexStore::StoreError& error) {
        EXPECT_EQ(error.message(), "migration stopped after 3 chunks (test)");
    }
    // A reader can't finish the migration, so it has to refuse the file instead of showing half of
    // it.
    EXPECT_THROW(ChangeIndexStore::openReadOnly(file), ChangeIndexReadOnlyError);
    ASSERT_TRUE(writeOldSet(1, {{"/home/a", "/home/z"}})); // copied already
    ASSERT_TRUE(writeOldSet(3, {{"/home/new/one", ""}}));  // behind the cursor or before it
    ASSERT_TRUE(writeOldSet(4, {}));
    // Goes on with another chunk size than before; the place to resume must not depend on it.
    EXPECT_THROW(
        ChangeIndexStore(file, {.chunkRows = 1, .pause = 0, .stopAfterChunks = 1}), ChangeIndexStore::StoreError);
    ASSERT_TRUE(writeOldSet(2, {{"/home/b/c", "/home/b/d"}}));
    ChangeIndexStore store(file);
    expectContent(store);
}

namespace {

int statementsLeft = 0;

/// Ends this process at once when so many statements have been begun, on any connection.
int endAtStatement(sqlite3* connection, char**, const sqlite3_api_routines*)
{
    return sqlite3_trace_v2(
        connection, SQLITE_TRACE_STMT,
        [](unsigned, void*, void*, void*) {
            // _exit runs no destructors, so nothing is rolled back or closed in order, just as
            // when a process is killed. A count of 1 dies at the first statement.
            if (--statementsLeft == 0)
                _exit(9);
            return 0;
        },
        nullptr);
}

/// Opens the index in another process that dies at the given statement; whether it lived to the end.
bool openAndDie(const std::string& file, int statement)
{
    // SQLite connections must not be carried across a fork, so the caller has closed its own by
    // now.
    const pid_t child = fork();
    if (child == 0) {
        statementsLeft = statement;
        // Hooks each connection that the child opens from here on, so it has to come before the
        // store. The parent's SQLite is not affected.
        sqlite3_auto_extension(reinterpret_cast<void (*)()>(endAtStatement));
        try {
            ChangeIndexStore store(file, {.chunkRows = 4, .cleanupRows = 5, .pause = 0});
            _exit(0);
        } catch (...) {
            _exit(1);
        }
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Code 1 means that opening threw, which is a failure; a death by the hook, code 9, is not.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) != 1) << "at statement " << statement;
    return status == 0;
}

} // namespace

TEST_F(MigrationTest, SurvivesItsDeathAtAnyStatementWhileAnOldBuildWrites)
{
    makeOldFile();
    {
        // Moves the write-ahead log into the main file, because only that file is read below. The
        // temporary closes its connection before the first fork.
        Database(file, Database::Access::readWrite, 0).truncateLog();
    }
    const std::string original = platform::files::read(file);
    const Content before = content;
    int deaths = 0;
    // Dies at statements 1, 8, 15 and so on, until an opening completes before its statement is
    // reached.
    for (int statement = 1;; statement += 7) {
        // A log left by the last round's dead process doesn't belong to the fresh copy and could
        // be replayed into it.
        for (const char* suffix : {"", "-wal", "-shm"})
            std::filesystem::remove(file + suffix);
        platform::files::writeAtomically(file, original);
        content = before;
        if (openAndDie(file, statement))
            break;
        ++deaths;
        // The result may be false: after a death past the swap nothing is written, and content
        // keeps the old sets.
        writeOldSet(2, {{"/home/b/c", "/home/a"}, {"/home/late", ""}});
        // A second death, at a statement from 40 to 136 that has little to do with the first: for
        // 50 it is 100 % 97 + 40 = 43. This opening may also live to the end.
        openAndDie(file, 2 * statement % 97 + 40);
        ChangeIndexStore store(file, {.chunkRows = 4, .pause = 0});
        expectContent(store);
        if (HasFailure())
            FAIL() << "died at statement " << statement;
    }
    // The 26th death is at statement 1 + 25 * 7 = 176, so the migration must be at least that long
    // for the test to mean something.
    EXPECT_GT(deaths, 25);
}

// content needs no lock: only the writer changes it while the threads run, and it is read after
// they are joined.
TEST_F(MigrationTest, RunsBesideAnOldBuildAndBesideAnotherMigration)
{
    makeOldFile();
    std::jthread writer([&] {
        for (int round = 0; round < 40; ++round) {
            // The rounds go over sets 1 to 5, so some are rewritten while 3 and 5 are new. False
            // means that the tables have been swapped and an old build can't write any more.
            if (!writeOldSet(round % 5 + 1, {{concat("/home/round ", round), "/home/a"}, {"/home/b/c", ""}}))
                break;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    });
    const auto migrate = [&] {
        try {
            ChangeIndexStore store(file, {.chunkRows = 1, .pause = 0.002});
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
        }
    };
    std::jthread first(migrate);
    std::jthread second(migrate);
    first.join();
    second.join();
    writer.join();
    ChangeIndexStore store(file);
    expectContent(store);
}

// Shows by example which reads survive from version 3. Other reads of the same path count too:
// Music/a and Music/b have the same read of backup 1, but only b, which is absent in backup 2,
// loses it.
TEST_F(MigrationTest, DropsWhatWasReadOfPlaceholders)
{
    const std::string home = platform::folders::home();
    {
        Database database = raw();
        database.execute(oldIndex);
        database.execute(
            "UPDATE index_schema SET version = 3; DROP TABLE oldest_backups; DROP TABLE oldest_backup_checks");
        const auto read = [&](const std::string& path, int key, const char* state, const char* source) {
            database.query("INSERT INTO backup_reads VALUES (?1, ?2, ?1, ?3, 1, 1, 1, ?4, 1)")
                .with(path, key, state, source)
                .run();
        };
        read(home + "/Documents/a", 1, "file", "localSnapshot");
        read(home + "/Documents/a", 2, "file", "mountedBackup");
        read(home + "/Desktop/a", 1, "file", "assumed");
        // Contains the home folder's path without beginning with it, so this read has to stay.
        read("/x" + home + "/Desktop/a", 1, "file", "assumed");
        read(home + "/Music/a", 1, "file", "localSnapshot");
        read(home + "/Music/b", 1, "file", "localSnapshot");
        read(home + "/Music/b", 2, "absent", "localSnapshot");
        read("/v/Library/CloudStorage/a", 1, "directory", "assumed");
    }
    ChangeIndexStore store(file);
    const auto keys = [&](const std::string& path) {
        std::vector<std::int64_t> found;
        for (const BackupObservation& read : store.backupReads(path))
            found.push_back(read.backupKey);
        return found;
    };
    EXPECT_THAT(keys(home + "/Documents/a"), ElementsAre(2));
    EXPECT_THAT(keys(home + "/Desktop/a"), ElementsAre());
    EXPECT_THAT(keys("/x" + home + "/Desktop/a"), ElementsAre(1));
    EXPECT_THAT(keys(home + "/Music/a"), ElementsAre(1));
    EXPECT_THAT(keys(home + "/Music/b"), ElementsAre(2));
    EXPECT_THAT(keys("/v/Library/CloudStorage/a"), ElementsAre());
    EXPECT_TRUE(store.oldestBackupChecks().empty());
}

TEST_F(MigrationTest, WithoutANameIndexNamesAreFoundAllTheSame)
{
    makeOldFile();
    ChangeIndexStore store(file, {.nameIndex = false});
    Database database = raw();
    EXPECT_FALSE(PathNames::exist(database));
    EXPECT_THAT(store.searchPathStrings("raw", 10), ElementsAre("/home/raw \xff\xfe"));
}

} // namespace corvane
