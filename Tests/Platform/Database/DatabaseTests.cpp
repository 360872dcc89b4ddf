/*
 * Tests the database wrapper against real SQLite: the life of statements, access rights,
 * transactions and errors. The fixture gives each of its tests a new database in memory with one
 * table; the test of access rights needs a real file instead. Inner blocks matter throughout,
 * since leaving them is what resets a statement or rolls a transaction back.
 */
#include "Platform/Database/Database.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace platform;

namespace {

struct DatabaseTest : testing::Test {
    Database database{":memory:", Database::Access::readWrite, 100};
    DatabaseTest() { database.execute("CREATE TABLE t(a, b)"); }
};

TEST_F(DatabaseTest, AStatementLeftOnItsRowIsResetAtTheEndOfItsScope)
{
    database.execute("INSERT INTO t VALUES (1, 'x'), (2, NULL)");
    {
        Query rows = database.query("SELECT a, b FROM t ORDER BY a");
        ASSERT_TRUE(rows.step());
        EXPECT_EQ(rows.integer(0), 1);
        EXPECT_EQ(rows.text(1), "x");
        // The text is the same as above while the first query still stands on a row, so both need
        // their own position.
        Query same = database.query("SELECT a, b FROM t ORDER BY a"); // a second use beside the first
        // Two steps lead to the second row, whose b is NULL; it must come back as no value, not as
        // an empty text.
        ASSERT_TRUE(same.step() && same.step());
        EXPECT_EQ(same.optionalText(1), std::nullopt);
    }
    EXPECT_NO_THROW(database.execute("VACUUM")); // fails while any statement is in progress
}

TEST(Database, AnOpeningForWritingDoesNotFallBackToReading)
{
    const TestFolder folder;
    const std::string file = folder / "store.sqlite";
    Database(file, Database::Access::readWrite, 100).execute("CREATE TABLE t(a)");
    ::chmod(folder.path().c_str(), 0755);
    ::chmod(file.c_str(), 0444);
    ::setfsuid(65534); // root may write anything
    // The folder's 0755 lets the other user in, and the file's 0444 lets it read but not write.
    // The user for file access is changed back below, or later tests would run with it.
    EXPECT_NO_THROW(Database(file, Database::Access::readOnly, 100));
    EXPECT_THROW(Database(file, Database::Access::readWrite, 100), DatabaseError);
    ::setfsuid(::geteuid());
}

TEST_F(DatabaseTest, ATransactionThatIsNotCommittedLeavesNothingAndTellsItsOwner)
{
    int told = 0;
    database.onRollback([&] { ++told; });
    {
        Transaction transaction(database);
        // Leaving the block without commit has to undo this insert and call the handler once.
        database.query("INSERT INTO t VALUES (?, ?)").with(1, "").run();
    }
    EXPECT_EQ(database.integer("SELECT count(*) FROM t"), 0);
    EXPECT_EQ(told, 1);
    {
        Transaction transaction(database);
        database.query("INSERT INTO t VALUES (?, ?)").with(std::optional<int>(), "").run();
        transaction.commit();
    }
    // The empty optional must be stored as NULL, but the empty string as a text of length zero.
    EXPECT_EQ(database.integer("SELECT count(*) FROM t WHERE a IS NULL AND b = ''"), 1);
    EXPECT_EQ(told, 1);
}

TEST_F(DatabaseTest, FailuresCarryWhatSQLiteSays)
{
    try {
        // No step is taken, so the error must come from preparing the statement.
        database.query("SELECT missing FROM t");
        FAIL();
    } catch (const DatabaseError& error) {
        EXPECT_STREQ(error.what(), "no such column: missing");
    }
    struct StoreError : DatabaseError {
        using DatabaseError::DatabaseError;
    };
    // The handler replaces the usual error with the owner's own type. The catch below names
    // StoreError, so a plain DatabaseError would not be caught there.
    Database store(":memory:", Database::Access::readWrite, 100,
        [](int code, const std::string& message) { throw StoreError(code, "the store: " + message); });
    try {
        store.execute("SELECT missing");
        FAIL();
    } catch (const StoreError& error) {
        EXPECT_STREQ(error.what(), "the store: no such column: missing");
    }
}

} // namespace
