/*
 * Checks what the store writes: events, the resume point, coverage and holes, and that a failed
 * write leaves none of them half done. Tests write through the store's methods, then read back
 * through it or with raw SQL, which also sets up damage, limits and rows that other methods would
 * write. Events come before the coverage that claims them, and holes and pruned ranges are taken
 * out of such claims. The tests that close a store or need a second connection use a file; the
 * others stay in memory.
 */
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Journal/TestEvents.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

using namespace corvane;
using platform::Database;
using testing::ElementsAre;

namespace {

using Coverage = std::vector<JournalCoverage>;

// Gives the message of a StoreError, or an empty string if the action went through. Other
// exceptions pass and fail the test.
template <class Action>
std::string failureOf(Action action)
{
    try {
        action();
        return "";
    } catch (const JournalStore::StoreError& error) {
        return error.what();
    }
}

struct JournalStoreRecordingTest : testing::Test {
    // The first list names single paths, the second folders with what lies in them. Events there
    // count as the store's own: they move the resume point but are not stored.
    const std::unique_ptr<JournalStore> store = JournalStore::openInMemory({{"/own/store"}, {"/own/folder"}});

    // The guard is a temporary, so the lock is given back at the end of the statement.
    void execute(const std::string& sql) { store->lock().database().execute(sql); }
    std::optional<std::string> meta(const char* key) { return store->metaValue(key); }
};

// An event is known by its ID together with its path: 7 stays for both "/a" and "/b", and the
// second append of the same batch adds nothing.
TEST_F(JournalStoreRecordingTest, ABatchIsStoredOnceWithAllItsFields)
{
    ChangeEvent odd = testEvent(UINT64_MAX, "/\xFF name\n", ChangeEvent::Kind::created | ChangeEvent::Kind::directory);
    odd.fileID = UINT64_MAX - 1;
    odd.rawFlags = 0xFFFFFFFF;
    odd.source = ChangeEvent::Source::history;
    const std::vector<ChangeEvent> batch{testEvent(7, "/a"), testEvent(7, "/b"), testEvent(8, "/a")};
    store->append(batch);
    store->append(batch);
    EXPECT_EQ(store->events("/", 0, 100), batch);
    EXPECT_EQ(meta("last_event_id"), "8");

    store->append({odd}); // IDs keep their bits, though no window of signed numbers reaches them
    const auto guard = store->lock();
    // SQLite integers are signed, so UINT64_MAX is stored as -1 and the file ID one below it as
    // -2. The flags have 32 bits and stay positive.
    EXPECT_EQ(guard.database().integer("SELECT count(*) FROM events WHERE event_id = -1 AND file_id = -2 "
                                       "AND flags = 4294967295 AND source = 1 AND kind = 17"),
        1);
}

TEST_F(JournalStoreRecordingTest, TheResumePointOnlyRisesAndIsWrittenWithTheNextChangeOfTheStore)
{
    store->append({testEvent(500, "/a")});
    store->append({testEvent(400, "/a")});
    EXPECT_EQ(meta("last_event_id"), "500");

    // Own events are no reason to write: that would be the next own event.
    store->append({testEvent(600, "/own/store"), testEvent(590, "/own/folder/log")});
    EXPECT_EQ(meta("last_event_id"), "500");
    // The higher ID is known in memory at once, while the stored value lags behind until something
    // else is written.
    EXPECT_EQ(store->lastEventID(), 600u);
    // 551 is the one foreign event, as "/own/folder2" merely begins like the own folder. Storing
    // it takes the pending 600 along, although the highest ID of this batch is 552.
    store->append({testEvent(550, "/own/folder"), testEvent(551, "/own/folder2"), testEvent(552, "/own/store")});
    EXPECT_EQ(meta("last_event_id"), "600");
    EXPECT_THAT(store->events("/own", 500, 1000), ElementsAre(testEvent(551, "/own/folder2")));

    store->append({testEvent(700, "/own/store")});
    store->flushResumePoint();
    EXPECT_EQ(meta("last_event_id"), "700");
    store->append({testEvent(800, "/own/store")});
    // Coverage is a change too, so it carries the pending 800 without a flush.
    store->extendCoverage({"/", 1, 2, std::nullopt});
    EXPECT_EQ(meta("last_event_id"), "800");
}

TEST(JournalStoreClosing, WritesAPendingResumePoint)
{
    const TestFolder folder;
    // The store is a temporary and closes at the end of this statement, before the file is opened
    // again. Its one event is an own one, so the 9 is still pending until then.
    JournalStore::open(folder / "store", {{}, {"/own"}})->append({testEvent(9, "/own/a")});
    EXPECT_EQ(JournalStore::openReadOnly(folder / "store")->metaValue("last_event_id"), "9");
}

TEST_F(JournalStoreRecordingTest, AFailedBatchLeavesNothing)
{
    store->append({testEvent(1, "/a")});
    store->append({testEvent(5, "/own/store")}); // pending
    // ABORT undoes just the statement that failed. Events 10 and 11 of the same batch go away
    // because the store rolls back its whole transaction.
    execute("CREATE TRIGGER damage BEFORE INSERT ON events WHEN new.event_id = 12 "
            "BEGIN SELECT raise(ABORT, 'no more'); END");
    EXPECT_EQ(failureOf([this] {
        store->append({testEvent(10, "/x/y"), testEvent(11, "/x/z"), testEvent(12, "/x"), testEvent(13, "/b")});
    }),
        "journal store: no more");
    // The failed batch neither raises the resume point to 13 nor writes the pending 5, which stays
    // in memory for the next write.
    EXPECT_EQ(meta("last_event_id"), "1");
    EXPECT_EQ(store->lastEventID(), 5u);
    EXPECT_EQ(store->eventCount({0, 100}), 1);

    execute("DROP TRIGGER damage");
    store->append({testEvent(14, "/x/y")}); // not below a node that was rolled back
    EXPECT_THAT(store->events("/x", 0, 100), ElementsAre(testEvent(14, "/x/y")));
}

// The page limit stands in for a full disk: the batch of 4,998 events doesn't fit into 40 pages.
TEST_F(JournalStoreRecordingTest, AFullDiskLeavesNothingHalfWritten)
{
    store->append({testEvent(1, "/a")});
    store->extendCoverage({"/", 0, 1, "A"});
    execute("PRAGMA max_page_count = 40");
    std::vector<ChangeEvent> batch;
    for (std::uint64_t id = 2; id < 5'000; ++id)
        batch.push_back(testEvent(id, "/folder/" + std::to_string(id)));
    EXPECT_EQ(failureOf([&] { store->append(batch); }), "journal store: database or disk is full");
    EXPECT_EQ(store->eventCount({0, 10'000}), 1);
    EXPECT_EQ(meta("last_event_id"), "1");

    execute("PRAGMA max_page_count = 10000");
    // The same batch goes through once there is room, so the failure left neither rows nor stale
    // state behind.
    store->append(batch);
    EXPECT_EQ(store->events("/folder", 0, 10'000), batch);
}

TEST(JournalStoreBusy, AWriterThatHoldsTheFileTooLongIsAFailureThatLeavesNothing)
{
    const TestFolder folder;
    const auto store = JournalStore::open(folder / "store", {});
    // Without the short timeout, each of the four writes below could wait much longer for the
    // lock.
    store->lock().database().execute("PRAGMA busy_timeout = 50");
    Database other(folder / "store", Database::Access::readWrite, 100);
    {
        // Holds the write lock of the file until the inner block ends, so the writes in the loop
        // run into it.
        const platform::Transaction transaction(other);
        for (const std::function<void()>& write :
            std::vector<std::function<void()>>{[&] { store->append({testEvent(1, "/a")}); },
                [&] {
                    store->extendCoverage({"/", 0, 1, "A"});
                },
                [&] { store->recordHole(0, 5, "A"); }, [&] { store->switchStore("A", 100); }})
            EXPECT_EQ(failureOf(write), "journal store: database is locked");
        EXPECT_EQ(store->newestEventID(), std::nullopt); // readers don't wait for writers
    }
    store->append({testEvent(2, "/a")});
    // Event 1 and the coverage of the failed calls don't turn up later with the first write that
    // succeeds, nor does the store ID from switchStore.
    EXPECT_THAT(store->events("/", 0, 10), ElementsAre(testEvent(2, "/a")));
    EXPECT_THAT(store->coverageRows(), ElementsAre());
    EXPECT_EQ(store->metaValue("fsevents_store_uuid"), std::nullopt);
}

// Rows merge when scope and store are the same and the ranges touch: (50, 100] and (100, 200]
// become (50, 200]. B at 200, the scope "/a" and the start at 210 each break one of these
// conditions and stay rows of their own. Rows without a store merge with one another.
TEST_F(JournalStoreRecordingTest, CoverageGrowsWhereItTouchesItsOwnKind)
{
    store->extendCoverage({"/", 50, 100, "A"});
    store->extendCoverage({"/", 100, 200, "A"});
    store->extendCoverage({"/", 200, 300, "B"});
    store->extendCoverage({"/a", 200, 300, "A"});
    store->extendCoverage({"/", 210, 300, "A"});
    store->extendCoverage({"/", 10, 20, std::nullopt});
    store->extendCoverage({"/", 20, 30, std::nullopt});
    EXPECT_EQ(store->coverageRows(), (Coverage{{"/", 50, 200, "A"}, {"/", 200, 300, "B"}, {"/a", 200, 300, "A"},
                                         {"/", 210, 300, "A"}, {"/", 10, 30, std::nullopt}}));
}

TEST_F(JournalStoreRecordingTest, WhatWasLostOrPrunedIsNotClaimed)
{
    execute("INSERT INTO pruned VALUES (120, 150, 7)");
    store->setMetaValue("prune_generation", "7");
    EXPECT_EQ(store->pruneGeneration(), 7);

    // The caller's generation 6 is older than the pruning of (120, 150] in generation 7, so that
    // part is cut out of the claim. With 7 the caller already knew of the pruning, and the range
    // below is taken whole.
    store->extendCoverage({"/", 100, 200, "A"}, 6);
    EXPECT_EQ(store->coverageRows(), (Coverage{{"/", 100, 120, "A"}, {"/", 150, 200, "A"}}));
    store->extendCoverage({"/b", 100, 200, "A"}, 7);
    EXPECT_EQ(store->coverageRows().back(), (JournalCoverage{"/b", 100, 200, "A"}));

    execute("DELETE FROM coverage; DELETE FROM pruned");
    store->recordHole(150, std::nullopt, "A");
    store->recordHole(20, 30, std::nullopt); // of every event store
    // The open hole ends A at 150, and the hole without a store cuts (20, 30] out of A and B
    // alike.
    store->extendCoverage({"/", 10, 200, "A"});
    store->extendCoverage({"/", 10, 200, "B"});
    EXPECT_EQ(store->coverageRows(),
        (Coverage{{"/", 10, 20, "A"}, {"/", 30, 150, "A"}, {"/", 10, 20, "B"}, {"/", 30, 200, "B"}}));

    execute("DELETE FROM coverage");
    store->setMetaValue("retired_fsevents_stores", "C,A");
    // A is listed as retired, so nothing more is claimed for it.
    store->extendCoverage({"/", 10, 20, "A"});
    EXPECT_EQ(store->coverageRows(), Coverage());
}

TEST_F(JournalStoreRecordingTest, AHoleIsCutOutOfItsStoresCoverage)
{
    const Coverage before{{"/", 0, 100, "A"}, {"/", 0, 100, "B"}, {"/", 0, 100, std::nullopt}, {"/a", 52, 58, "A"},
        {"/b", 55, 70, "A"}, {"/c", 40, 55, "A"}};
    const auto coverageAfterHole = [&](std::optional<std::uint64_t> to, std::optional<std::string> storeUUID) {
        // Old holes go first, or extendCoverage would cut them out of the rows that are being put
        // back.
        execute("DELETE FROM holes; DELETE FROM coverage");
        for (const JournalCoverage& row : before)
            store->extendCoverage(row);
        store->recordHole(50, to, storeUUID);
        Coverage rows = store->coverageRows();
        // A missing store sorts before any name, which gives the order of the lists below.
        std::ranges::sort(
            rows, {}, [](const JournalCoverage& row) { return std::tuple(row.scope, row.storeUUID, row.fromID); });
        return rows;
    };
    // The row without a store is cut as well, since it may be of A, while that of B stays whole.
    // "/a" lies inside the hole and vanishes, "/b" keeps (60, 70] and "/c" keeps (40, 50].
    EXPECT_EQ(coverageAfterHole(60, "A"),
        (Coverage{{"/", 0, 50, std::nullopt}, {"/", 60, 100, std::nullopt}, {"/", 0, 50, "A"}, {"/", 60, 100, "A"},
            {"/", 0, 100, "B"}, {"/b", 60, 70, "A"}, {"/c", 40, 50, "A"}}));
    // An open hole without a store cuts what lies above 50 in all rows, B included.
    EXPECT_EQ(coverageAfterHole(std::nullopt, std::nullopt),
        (Coverage{{"/", 0, 50, std::nullopt}, {"/", 0, 50, "A"}, {"/", 0, 50, "B"}, {"/c", 40, 50, "A"}}));
    EXPECT_EQ(coverageAfterHole(50, "A").size(), before.size()); // an empty hole
}

TEST_F(JournalStoreRecordingTest, HolesStayOpenUntilTheyAreClosed)
{
    // An empty hole is not noted and leaves the schema number alone; the first real one raises it.
    store->recordHole(10, 10, "A");
    EXPECT_EQ(meta("journal_schema"), "2");
    store->recordHole(50, std::nullopt, "A");
    store->recordHole(5, std::nullopt, "B");
    store->recordHole(7, 9, std::nullopt);
    EXPECT_EQ(meta("journal_schema"), "4");
    // The holes of A include those noted without a store, ordered by their start.
    EXPECT_THAT(store->holes("A"), ElementsAre(EventRange{7, 9}, EventRange{50, EventRange::open}));
    // Closing at 10 ends the hole of B there. That of A starts at 50, behind the end given, and is
    // kept one ID wide as (50, 51] so that it doesn't become empty.
    EXPECT_EQ(store->closeOpenHoles(10), 2);
    // Without a store the holes of all stores are listed, B's among them.
    EXPECT_THAT(store->holes(std::nullopt), ElementsAre(EventRange{5, 10}, EventRange{7, 9}, EventRange{50, 51}));
    EXPECT_EQ(store->closeOpenHoles(10), 0);
}

// Two writers use the same IDs in separate folders while this thread reads.
TEST_F(JournalStoreRecordingTest, StreamReplayAndReadersShareOneStore)
{
    constexpr std::uint64_t batches = 50;
    const auto record = [this](const std::string& folder) {
        for (std::uint64_t batch = 0; batch < batches; ++batch) {
            store->append({testEvent(2 * batch + 1, folder + "/a"), testEvent(2 * batch + 2, folder + "/b")});
            // Must follow the append: claimed first, a reader could see a head whose events aren't
            // stored yet.
            store->extendCoverage({folder, 2 * batch, 2 * batch + 2, "A"});
        }
    };
    std::jthread live(record, "/live");
    std::jthread replay(record, "/replay");
    for (std::uint64_t head = 0; head < 2 * batches;) {
        const auto covered = store->coveredEvents("/live", 0, "A");
        head = covered ? covered->head : 0;
        // A batch adds two IDs with one event each under "/live", so the number of events equals
        // the head, from 2 up to 100. That holds only if events and coverage are read as of one
        // moment.
        ASSERT_EQ(covered ? covered->events.size() : 0, head); // never more claimed than stored
    }
    // Both writers have to be done before the count: the loop ends with "/live", and "/replay" may
    // still be writing.
    live.join();
    replay.join();
    EXPECT_EQ(store->eventCount({0, 2 * batches}), 4 * batches);
}

} // namespace
