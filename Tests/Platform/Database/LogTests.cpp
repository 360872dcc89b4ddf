/*
 * Checks when SQLite's write-ahead log can be emptied, using a writer and a reader on one file. An
 * open read transaction must prevent it, and its end must allow it without losing rows.
 */
#include "Platform/Database/Database.h"
#include "Tests/Support/TestFolder.h"

#include <gtest/gtest.h>

#include <filesystem>

using namespace platform;

namespace {

struct LogTest : testing::Test {
    const TestFolder folder;
    std::string file = folder / "store";

    // SQLite keeps the log beside the database under this suffix; file_size throws if it is
    // missing.
    std::uintmax_t logSize() const { return std::filesystem::file_size(file + "-wal"); }
};

TEST_F(LogTest, IsEmptiedUnlessAReaderStillNeedsIt)
{
    Database writer(file, Database::Access::readWrite, 2000);
    writer.configureStore();
    writer.execute("CREATE TABLE t(a); INSERT INTO t VALUES (1)");
    EXPECT_TRUE(writer.hasTable("t"));
    EXPECT_FALSE(writer.hasTable("u"));

    Database reader(file, Database::Access::readOnly, 100);
    {
        Transaction reading(reader, Transaction::Kind::deferred);
        // A deferred transaction fixes its view at the first read, so this count must precede the
        // insert.
        ASSERT_EQ(reader.integer("SELECT count(*) FROM t"), 1);
        writer.execute("INSERT INTO t VALUES (2)");
        EXPECT_FALSE(writer.truncateLog());
        EXPECT_GT(logSize(), 0u);
    }
    // A connection opened only for reading can't empty the log, even when nobody is in the way.
    EXPECT_FALSE(reader.truncateLog());
    EXPECT_TRUE(writer.truncateLog());
    EXPECT_EQ(logSize(), 0u);
    EXPECT_EQ(reader.integer("SELECT count(*) FROM t"), 2);
}

} // namespace
