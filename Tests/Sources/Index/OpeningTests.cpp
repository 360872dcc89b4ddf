/*
 * Checks what happens when an index file is opened: by a store that may create or change it, by
 * openReadOnly, which refuses with a reason, and by peekBackups, which looks at the backups
 * without a store. The tests bring a file into some state, often by setting the schema version
 * behind the store's back, and then compare the error, its text and what is left in the file. Two
 * more cover several threads creating one file and a write that fails halfway.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Sources/Index/IndexTest.h"

#include <barrier>
#include <filesystem>
#include <thread>

namespace corvane {

using testing::HasSubstr;

struct OpeningTest : IndexTest {
    void setVersion(std::int64_t version)
    {
        raw().execute("UPDATE index_schema SET version = " + std::to_string(version));
    }
    /// Why the file can't be opened without writing to it.
    ChangeIndexReadOnlyError refusal()
    {
        try {
            ChangeIndexStore::openReadOnly(file);
        } catch (const ChangeIndexReadOnlyError& error) {
            return error;
        }
        // Reached only when the file did open. There is no refusal to return then, so the test
        // ends with an exception; errors of other types pass through the handler above in the same
        // way.
        throw std::logic_error("the file was opened");
    }
};

TEST_F(OpeningTest, MakesTheFolderAndAnIndexOfTheCurrentVersion)
{
    file = folder / "new/folder/index.sqlite";
    ChangeIndexStore store(file);
    store.replaceSet(set(1, 2), {entry("/home/a")});

    // The reader is opened while the store still holds the file, so both work on it at once.
    const auto reader = ChangeIndexStore::openReadOnly(file);
    EXPECT_THAT(paths(reader->readEntries(1)), testing::ElementsAre("/home/a"));
    EXPECT_THROW(reader->deleteSets("/home", {}), ChangeIndexStore::StoreError);
    EXPECT_THAT(paths(store.readEntries(1)), testing::ElementsAre("/home/a"));

    platform::Database database = raw();
    // 2 is SQLite's incremental mode. It has to be chosen before the first table is made, so it
    // shows that a new file was set up in the right order.
    EXPECT_EQ(database.integer("PRAGMA auto_vacuum"), 2);
    EXPECT_EQ(database.integer("SELECT version FROM index_schema WHERE component = 'change_index'"), 7);
    EXPECT_EQ(database.integer("SELECT count(*) FROM sqlite_master WHERE name LIKE '%v6' OR name LIKE 'v7%'"), 0);
}

TEST_F(OpeningTest, ReadOnlySaysWhyAFileCannotBeRead)
{
    using Reason = ChangeIndexReadOnlyError::Reason;
    EXPECT_EQ(refusal(), ChangeIndexReadOnlyError(Reason::missing));
    raw().execute("CREATE TABLE events(event_id INTEGER PRIMARY KEY)"); // the journal's tables alone
    EXPECT_EQ(refusal(), ChangeIndexReadOnlyError(Reason::noIndex));
    {
        ChangeIndexStore store(file);
    }
    setVersion(6);
    EXPECT_EQ(refusal(), ChangeIndexReadOnlyError(Reason::olderSchema, 6));
    EXPECT_STREQ(refusal().what(), "the index has an older schema (6) that isn't migrated yet");
    setVersion(8);
    EXPECT_EQ(refusal(), ChangeIndexReadOnlyError(Reason::newerSchema, 8));
    EXPECT_STREQ(
        refusal().what(), "the index was written by a newer version of Quillmere (schema 8, this one reads 7)");
    EXPECT_FALSE(refusal().notNewerSchema());

    // SQLite takes an empty file for an empty database, so the file is filled with bytes that lack
    // its header. The log goes too, or old pages could be read from it.
    std::filesystem::resize_file(file, 0);
    std::filesystem::remove(file + "-wal");
    platform::files::writeAtomically(file, std::string(5000, 'x'));
    EXPECT_THROW(ChangeIndexStore::openReadOnly(file), ChangeIndexStore::StoreError);
    EXPECT_EQ(ChangeIndexStore::peekBackups(file), std::nullopt);
}

TEST_F(OpeningTest, LeavesTheIndexOfANewerBuildAlone)
{
    {
        ChangeIndexStore(file).saveBackup([] {
            BackupPoint point;
            point.name = "b";
            point.date = platform::Time{100};
            point.lastEventID = 1;
            return point;
        }());
    }
    // One version above the known range and one below it. Opening must fail in both cases and
    // leave the version in the file as it is.
    for (const auto& [version, text] : {std::pair(8, "schema version 8 is newer than this build (7)"),
             std::pair(-1, "schema version -1 is unknown")}) {
        setVersion(version);
        try {
            ChangeIndexStore store(file);
            FAIL() << version;
        } catch (const ChangeIndexStore::StoreError& error) {
            EXPECT_EQ(error.message(), text);
            EXPECT_EQ(error.what(), std::string("change index store: ") + text);
        }
        EXPECT_EQ(raw().integer("SELECT version FROM index_schema"), version);
    }
    setVersion(8);
    // The backups can be looked at even in a file that is too new for a store to open.
    ASSERT_TRUE(ChangeIndexStore::peekBackups(file));
    EXPECT_EQ(ChangeIndexStore::peekBackups(file)->size(), 1u);
}

TEST_F(OpeningTest, SeveralAtOnceMakeANewFileTogether)
{
    constexpr int openers = 4;
    // A race shows up only now and then, hence many rounds, each with a new file and all threads
    // released together by the barrier.
    for (int round = 0; round < 25; ++round) {
        file = folder / std::to_string(round);
        std::barrier start(openers);
        std::vector<std::jthread> threads;
        for (int opener = 0; opener < openers; ++opener) {
            threads.emplace_back([&, opener] {
                start.arrive_and_wait();
                try {
                    ChangeIndexStore store(file);
                    // Each thread writes another newer key, 1 to 4, so no set replaces another and
                    // all four must be there in the end.
                    store.replaceSet(set(opener, opener + 1), {entry("/home/" + std::to_string(opener))});
                } catch (const std::exception& error) {
                    ADD_FAILURE() << error.what();
                }
            });
        }
        // Destroying the threads joins them, so the count below sees their writes and file can
        // change for the next round.
        threads.clear();
        EXPECT_EQ(ChangeIndexStore::openReadOnly(file)->changeSets("/home").size(), openers);
    }
}

TEST_F(OpeningTest, AFileThatCannotBeOpenedIsNamed)
{
    std::filesystem::create_directory(file);
    try {
        ChangeIndexStore store(file);
        FAIL();
    } catch (const ChangeIndexStore::StoreError& error) {
        EXPECT_EQ(error.message(), "cannot open " + file);
    }
}

TEST_F(OpeningTest, AWriteThatFailsLeavesTheFileAsItWas)
{
    ChangeIndexStore store(file);
    const ChangeSetRecord first = store.replaceSet(set(1, 2), {entry("/home/new/a")});
    // The same path twice in one set breaks the write after it has begun. The first set must still
    // be there with its ID, though it has the same keys.
    EXPECT_THROW(
        store.replaceSet(set(1, 2), {entry("/home/other/b"), entry("/home/other/b")}), ChangeIndexStore::StoreError);
    EXPECT_THAT(store.changeSets("/home"), testing::ElementsAre(first));
    // Folders that were made in vain are not remembered.
    store.replaceSet(set(2, 3), {entry("/home/other/b")});
    // If the store still used the ID of "/home/other" from the failed write, the entry would hang
    // on a folder that isn't in the file, and its path wouldn't read back.
    EXPECT_THAT(
        paths(store.readEntries(*store.changeSetByNewerKey("/home", 3)->id)), testing::ElementsAre("/home/other/b"));
}

} // namespace corvane
