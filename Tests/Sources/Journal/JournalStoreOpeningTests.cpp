/*
 * Tests the opening of a journal store: making a new one, refusing a newer or foreign one,
 * converting an old layout and inspecting without changes. The conversion is broken off at one
 * statement after another, by an interrupt or by killing the process, and each time a further
 * opening must complete it. StatementHook does the breaking off through SQLite's tracing, which it
 * attaches to each connection opened while it lives.
 */
#include "Platform/Foundation/Files.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Journal/Store/StoreInspection.h"
#include "Tests/Sources/Journal/TestEvents.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace corvane;
using platform::Database;

namespace {

/// Does something to the connection that a store opens when its statement with this number begins. The pragmas and
/// queries of the opening count too.
struct StatementHook {
    static inline int left = 0; // 0: nothing happens
    static inline void (*action)(sqlite3*) = nullptr;

    static int trace(unsigned, void* connection, void*, void*)
    {
        // Counts down and acts once, when it reaches 0. A value still above 0 after an opening
        // means that the opening had fewer statements than that.
        if (left > 0 && --left == 0)
            action(static_cast<sqlite3*>(connection));
        return 0;
    }
    // SQLite calls this for each new connection. The connection is handed on as the trace's
    // context, which is how trace comes to know it.
    static int attach(sqlite3* connection, const char**, const struct sqlite3_api_routines*)
    {
        return sqlite3_trace_v2(connection, SQLITE_TRACE_STMT, trace, connection);
    }

    StatementHook(int statement, void (*does)(sqlite3*))
    {
        // Both must be set before the registration, because any connection opened after it starts
        // counting.
        left = statement;
        action = does;
        // SQLite takes the entry point as a function without parameters and calls it with the real
        // ones, hence the cast.
        sqlite3_auto_extension(reinterpret_cast<void (*)()>(attach));
    }
    // Connections opened later, such as those that check the result, must run undisturbed.
    ~StatementHook() { sqlite3_cancel_auto_extension(reinterpret_cast<void (*)()>(attach)); }
};

struct JournalStoreOpeningTest : testing::Test {
    // Some of these tests open stores by the hundred, and a disk would take its time.
    const TestVariable memory{
        "TMPDIR", platform::files::isFolder("/dev/shm") ? "/dev/shm" : platform::folders::temporary()};
    // Must stay below memory: members are initialised in order, and TMPDIR has to be set before
    // the folder is made.
    const TestFolder folder;
    const std::string file = folder / "store";

    std::unique_ptr<JournalStore> open() const { return JournalStore::open(file, {}); }

    /// How the opening of the file fails; "" if it succeeds.
    std::string failure(std::unique_ptr<JournalStore> (*opens)(const std::string&)) const
    {
        try {
            opens(file);
            return "";
        } catch (const JournalStore::StoreError& error) {
            // Other exceptions than a StoreError are not caught and fail the test.
            return error.what();
        }
    }
    // Gives the writing open the same signature as openReadOnly, so that failure can take either.
    static std::unique_ptr<JournalStore> writable(const std::string& path) { return JournalStore::open(path, {}); }

    /// A store from before paths had nodes, event stores and holes.
    void makeOldStore() const
    {
        // A log left by the previous round would otherwise be lying beside the new file when
        // SQLite opens it.
        for (const char* suffix : {"", "-wal", "-shm", "-journal"})
            platform::files::remove(file + suffix);
        Database(file, Database::Access::readWrite, 100).execute(R"(
CREATE TABLE meta(key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE coverage(scope TEXT NOT NULL, from_id INTEGER NOT NULL, to_id INTEGER NOT NULL);
CREATE TABLE events(event_id INTEGER NOT NULL, path TEXT NOT NULL, kind INTEGER NOT NULL, flags INTEGER NOT NULL,
    file_id INTEGER, observed_at REAL NOT NULL, source INTEGER NOT NULL, PRIMARY KEY(event_id, path));
CREATE INDEX events_by_path ON events(path);
INSERT INTO meta VALUES ('journal_schema', '1'), ('fsevents_store_uuid', 'A'), ('last_event_id', '12');
INSERT INTO coverage VALUES ('/', 0, 12);
INSERT INTO events VALUES (10, '/a/b', 1, 256, 77, 1.5, 0), (11, '/a/b', 4, 512, NULL, 2.5, 1), (12, '/a', 2, 1, 78, 3.5, 0))");
    }

    void expectConverted() const
    {
        // This opening does whatever part of the conversion was not done before.
        const auto store = open();
        // The old columns in the new form: source 0 is live and 1 is history, and a NULL file ID
        // becomes none.
        std::vector<ChangeEvent> expected{
            {10, "/a/b", ChangeEvent::Kind::created, {1.5}, 256, 77, ChangeEvent::Source::live},
            {11, "/a/b", ChangeEvent::Kind::removed, {2.5}, 512, std::nullopt, ChangeEvent::Source::history},
            {12, "/a", ChangeEvent::Kind::modified, {3.5}, 1, 78, ChangeEvent::Source::live}};
        EXPECT_EQ(store->events("/", 0, 100), expected);
        // Old coverage named no event store, so it gets the one from the metadata, A.
        EXPECT_EQ(store->coverageRows(), (std::vector<JournalCoverage>{{"/", 0, 12, "A"}}));
        const auto guard = store->lock();
        EXPECT_EQ(JournalStore::metaValue(guard, "journal_schema"), "2");
        EXPECT_FALSE(guard.database().hasTable("events_v1"));
        // The index must belong to the new events table and not have stayed with the old one under
        // another name.
        EXPECT_EQ(guard.database().text("SELECT tbl_name FROM sqlite_master WHERE name = 'events_by_path'"), "events");
        EXPECT_EQ(guard.database().text("PRAGMA integrity_check"), "ok");
    }
};

TEST_F(JournalStoreOpeningTest, ANewStoreHasEveryTableAndOpeningItAgainChangesNothing)
{
    // The returned store is destroyed at once, so the file is closed before its bytes are read.
    open();
    const std::string bytes = platform::files::read(file);
    {
        const auto store = open();
        const auto guard = store->lock();
        Database& database = guard.database();
        EXPECT_EQ(database.text("PRAGMA journal_mode"), "wal");
        // 2 is SQLite's incremental mode.
        EXPECT_EQ(database.integer("PRAGMA auto_vacuum"), 2);
        EXPECT_EQ(JournalStore::metaValue(guard, "journal_schema"), "2");
        // Leaves out SQLite's internal objects, and the inner ordering gives the joined names a
        // fixed order.
        EXPECT_EQ(database.text("SELECT group_concat(name, ' ') FROM (SELECT name FROM sqlite_master "
                                "WHERE name NOT LIKE 'sqlite_%' ORDER BY name)"),
            "coverage events events_by_path holes meta nodes pruned");
    }
    EXPECT_TRUE(platform::files::read(file) == bytes);
}

TEST_F(JournalStoreOpeningTest, TheFolderIsMadeAndBelongsToItsUser)
{
    const TestVariable support("XDG_DATA_HOME", folder / "support");
    const std::string path = folder / "new/deeper/store";
    JournalStore store(path);
    EXPECT_EQ(platform::files::info(folder / "new/deeper")->mode & 0777, 0700u);
    EXPECT_EQ(platform::files::info(path)->mode & 0777, 0644u);
    // Events on the store's own files are not recorded, or each write to the journal would cause
    // further ones; so there is no newest ID.
    store.append({testEvent(5, path), testEvent(6, path + "-wal")});
    EXPECT_EQ(store.newestEventID(), std::nullopt);
    // The path is a file by now, so no folder can be made in its place.
    EXPECT_THROW(JournalStore(path + "/store"), platform::SystemError);
}

TEST_F(JournalStoreOpeningTest, ANewerStoreIsRefusedAndStaysAsItIs)
{
    open()->setMetaValue("journal_schema", "5");
    // Without the holes table and with another journal mode, an opening that repaired or set up
    // anything before it looked at the schema would change the bytes.
    Database(file, Database::Access::readWrite, 100).execute("DROP TABLE holes; PRAGMA journal_mode = DELETE");
    const std::string bytes = platform::files::read(file);
    EXPECT_EQ(
        failure(writable), "journal store: journal schema 5 is newer than this build supports (4); use a newer build");
    EXPECT_EQ(
        failure(JournalStore::openReadOnly), "journal store: journal schema 5 is newer than this build supports (4)");
    EXPECT_TRUE(platform::files::read(file) == bytes);

    // Only a number above 4 is refused; an empty value or a word counts as no newer schema.
    for (const char* accepted : {"4", "+3", "", "new", "-7"}) {
        Database(file, Database::Access::readWrite, 100)
            .query("UPDATE meta SET value = ? WHERE key = 'journal_schema'")
            .with(accepted)
            .run();
        EXPECT_EQ(failure(writable), "") << accepted;
    }
}

TEST_F(JournalStoreOpeningTest, WhatIsNoJournalIsNotOpenedForReading)
{
    EXPECT_EQ(failure(JournalStore::openReadOnly), "journal store: cannot open " + file);
    EXPECT_FALSE(platform::files::exists(file));
    // Reading must not convert: an old layout is turned down here, though a writing open would
    // accept it.
    makeOldStore();
    EXPECT_EQ(failure(JournalStore::openReadOnly), "journal store: no journal of this layout in " + file);
    platform::files::writeAtomically(file, std::string(5000, 'x'));
    EXPECT_EQ(failure(writable), "journal store: file is not a database");
}

TEST_F(JournalStoreOpeningTest, AnOldLayoutIsConvertedThoughEveryStatementFails)
{
    int failures = 0;
    // Breaks off one statement later in each round, until the opening ends before the count does.
    for (int statement = 1;; ++statement) {
        makeOldStore();
        {
            // sqlite3_interrupt makes the running statement fail, as an error in the middle of the
            // conversion would.
            const StatementHook hook(statement, sqlite3_interrupt);
            // Not every interrupted statement has to make the opening fail, so failures are
            // counted and not demanded.
            if (!failure(writable).empty())
                ++failures;
            if (StatementHook::left > 0)
                break; // there are no more statements
        }
        expectConverted();
    }
    // Guards against a hook that never acts, with which the loop would pass without testing
    // anything.
    EXPECT_GT(failures, 15);
}

TEST_F(JournalStoreOpeningTest, AnOldLayoutIsConvertedThoughTheProcessIsKilledAtEveryStatement)
{
    // status starts at 1 to enter the loop and becomes 0 when a child gets through the opening,
    // its number being beyond the last statement.
    for (int statement = 1, status = 1; status != 0; ++statement) {
        makeOldStore();
        const pid_t child = fork();
        if (child == 0) {
            // SIGKILL leaves no time for a rollback or a destructor, so the files stay as they
            // were at that statement. The hook exists only in the child.
            const StatementHook hook(statement, [](sqlite3*) { ::raise(SIGKILL); });
            open();
            ::_exit(0);
        }
        ASSERT_EQ(::waitpid(child, &status, 0), child);
        // A child may finish or die of a signal; an exit with an error fails the test.
        ASSERT_TRUE(status == 0 || WIFSIGNALED(status));
        expectConverted();
    }
}

TEST_F(JournalStoreOpeningTest, SeveralProcessesOpenANewStoreAtOnce)
{
    for (int round = 0; round < 20; ++round) {
        const std::string path = folder / std::to_string(round);
        std::vector<pid_t> children;
        for (int child = 0; child < 4; ++child) {
            // In the parent this adds the child's ID and the loop goes on; in the child it adds 0,
            // and the child falls through to open the store.
            children.push_back(fork());
            if (children.back() != 0)
                continue;
            // A child has to leave through _exit on either way, or it would carry on with the
            // parent's loop and clean up the shared folder.
            try {
                JournalStore::open(path, {})->append({testEvent(child + 1, "/a")});
                ::_exit(0);
            } catch (const std::exception& error) {
                ::write(2, error.what(), std::string_view(error.what()).size());
                ::_exit(1);
            }
        }
        for (const pid_t child : children) {
            int status = 1;
            ::waitpid(child, &status, 0);
            EXPECT_EQ(status, 0);
        }
        // The children wrote the IDs 1 to 4, so a count of 4 shows that no append was lost while
        // the store was being created.
        EXPECT_EQ(JournalStore::openReadOnly(path)->eventCount({0, 10}), 4);
    }
}

TEST_F(JournalStoreOpeningTest, AnInspectionReadsWhatIsThere)
{
    // Looking at a store that doesn't exist must not create it.
    EXPECT_EQ(StoreInspection::inspect(file), std::nullopt);
    EXPECT_FALSE(platform::files::exists(file));
    {
        const auto store = open();
        store->append({testEvent(5, "/a")});
        store->extendCoverage({"/b", 0, 5, "A"});
        store->extendCoverage({"/", 0, 5, std::nullopt});
        store->setMetaValue("last_prune_at", "1700000000");
        // Not a number, and the inspection must still succeed.
        store->setMetaValue("last_event_id", "many");
        const auto guard = store->lock();
        // The index's tables are made by hand with what it reads from them: two versions for one
        // component, of which 7 is expected, and a set with neither scope nor status, which is
        // counted under "" and "?".
        guard.database().execute("CREATE TABLE index_schema(component, version);"
                                 "INSERT INTO index_schema VALUES ('change_index', 6), ('change_index', 7);"
                                 "CREATE TABLE change_sets(scope, status);"
                                 "INSERT INTO change_sets VALUES ('/', 'complete'), ('/', 'complete'), (NULL, NULL)");
    }
    StoreInspection expected;
    expected.journalSchema = 2;
    expected.indexSchema = 7;
    expected.events = 1;
    expected.coverageRows = 2;
    expected.lastPruneAt = platform::Time{1'700'000'000};
    expected.sets = {{"/", {{"complete", 2}}}, {"", {{"?", 1}}}};
    // Ordered by scope, although "/b" was added first.
    expected.coverage = {{"/", 0, 5, std::nullopt}, {"/b", 0, 5, "A"}};
    EXPECT_EQ(StoreInspection::inspect(file), expected);
}

} // namespace
