/*
 * Deletes old events from a journal store and checks what has to follow: coverage is cut, the
 * pruned range is noted, paths without events go and free pages leave the file. deleteRange works
 * in batches, and each one that removes something raises the prune generation, by which later
 * coverage claims are checked. Nodes and free pages are left to calls of their own,
 * deleteUnusedNodes and incrementalVacuum, after the delete. Tests with several connections or
 * file sizes use a file, the rest a store in memory.
 */
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Sources/Journal/TestEvents.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <thread>

using namespace corvane;
using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::Le;

namespace {

using Coverage = JournalStore::Coverage;
using Deleted = JournalStore::DeleteResult;
using Estimate = JournalStore::PruneEstimate;

struct PruningTest : testing::Test {
    const std::unique_ptr<JournalStore> store = JournalStore::openInMemory();

    // Both ends are included, and each ID gets a path of its own.
    void record(std::uint64_t first, std::uint64_t last, const std::string& folder = "/home/")
    {
        std::vector<ChangeEvent> events;
        for (std::uint64_t id = first; id <= last; ++id)
            events.push_back(testEvent(id, folder + std::to_string(id)));
        store->append(events);
    }
    std::string meta(const char* key) { return store->metaValue(key).value_or("none"); }
};

TEST_F(PruningTest, DeletesInBatchesAndNotesOneRange)
{
    record(1, 2600);
    store->extendCoverage({"/", 0, 2600, "A"});
    EXPECT_EQ(store->deleteRange({5, 5}, {1000}), Deleted());
    // The range holds neither events nor coverage. The one batch is counted, but nothing is noted,
    // so generation and schema stay as they were.
    EXPECT_EQ(store->deleteRange({3000, 4000}, {1000}), (Deleted{0, 0, 0, 1}));
    EXPECT_EQ(meta("prune_generation"), "none");
    EXPECT_EQ(meta("journal_schema"), "2");

    // 2,500 events in batches of 1,000 make three, and each cuts its part off the one coverage
    // row, which gives the two threes and the generation of 3.
    EXPECT_EQ(store->deleteRange({0, 2500}, {1000}), (Deleted{2500, 0, 3, 3}));
    EXPECT_EQ(store->totalEvents(), 100);
    // The three batches are noted as one range, and it comes back whole rather than cut to the
    // window. A window that starts at 2,500 only touches it and finds nothing.
    EXPECT_THAT(store->prunedRanges({2400, 9000}), ElementsAre(EventRange{0, 2500}));
    EXPECT_THAT(store->prunedRanges({2500, 9000}), ElementsAre());
    EXPECT_EQ(meta("prune_generation"), "3");
    EXPECT_EQ(meta("journal_schema"), "3");
    EXPECT_THAT(store->coverageRows(), ElementsAre(Coverage{"/", 2500, 2600, "A"}));
}

TEST_F(PruningTest, ABatchEndsBehindAllPathsOfItsLastEvent)
{
    store->append({testEvent(1, "/a"), testEvent(2, "/a"), testEvent(2, "/b"), testEvent(3, "/a")});
    // A batch size of 0 still takes one event at a time, or the loop would not get on. The two
    // rows of ID 2 go together, so four events take three batches.
    EXPECT_EQ(store->deleteRange({0, 3}, {0}), (Deleted{4, 0, 0, 3}));
}

TEST_F(PruningTest, CoverageIsCutWhereverItIsOf)
{
    store->extendCoverage({"/", 0, 100, "A"});
    store->extendCoverage({"/home", 45, 55, "B"});
    store->extendCoverage({"/home", 50, 70, std::nullopt});
    // B lies inside (40, 60] and is deleted. The other two rows are cut, that of "/" into two
    // pieces but counted once. This happens without any events in the range.
    EXPECT_EQ(store->deleteRange({40, 60}, {1000}), (Deleted{0, 1, 2, 1}));
    EXPECT_THAT(store->coverageRows(), testing::UnorderedElementsAre(Coverage{"/", 0, 40, "A"},
                                           Coverage{"/", 60, 100, "A"}, Coverage{"/home", 60, 70, std::nullopt}));
}

TEST_F(PruningTest, WhatWasDeliveredBeforeIsNotClaimedAgain)
{
    record(1, 10);
    const std::int64_t generation = store->pruneGeneration();
    store->deleteRange({0, 5}, {2});
    // The generation was read before the delete, as by a recorder that had its events by then. So
    // the claim from 0 starts at 5, where the pruning ended.
    store->extendCoverage({"/", 0, 10, "A"}, generation);
    EXPECT_THAT(store->coverageRows(), ElementsAre(Coverage{"/", 5, 10, "A"}));
}

// A node can go when neither it nor anything below it has events left.
TEST_F(PruningTest, PathsGoWithTheirLastEvent)
{
    store->append({testEvent(1, "/home/old/deep/a"), testEvent(2, "/home/old/b"), testEvent(3, "/home/old/b"),
        testEvent(4, "/home/new/c"), testEvent(5, "/home")});
    // With those of the folders, and the ranges may overlap.
    EXPECT_EQ(store->pruneEstimate({{0, 2}, {1, 3}}), (Estimate{3, 4}));
    // Events 1 and 2 go, but "b" still has event 3, so just "a" and "deep" become unused.
    EXPECT_EQ(store->pruneEstimate({{0, 2}}), (Estimate{2, 2}));
    // Event 2 is spared and keeps "b", "old" and "home". "a", "deep", "new" and "c" would go.
    EXPECT_EQ(store->pruneEstimate({{0, 1}, {2, EventRange::open}}), (Estimate{4, 4}));
    EXPECT_EQ(store->pruneEstimate({}), Estimate());

    EXPECT_EQ(store->deleteUnusedNodes({1}), 0);
    EXPECT_EQ(meta("nodes_generation"), "none");
    store->deleteRange({0, 3}, {1000});
    // More nodes than the batch size of 3, and folders among them that become unused only with
    // their children, so one call has to go on until nothing is left to delete.
    EXPECT_EQ(store->deleteUnusedNodes({3}), 4);
    EXPECT_EQ(store->totalNodes(), 4); // the top, "home", "new" and "c"
    EXPECT_EQ(store->deleteUnusedNodes({3}), 0);

    // The tree has forgotten their IDs, which are given out again.
    store->append({testEvent(6, "/home/other/d"), testEvent(7, "/home/old/b")});
    // A remembered ID of "/home/old" could by now belong to "/home/other", and the two folders
    // would show each other's events.
    EXPECT_THAT(store->events("/home/old", 0, 100), ElementsAre(testEvent(7, "/home/old/b")));
    EXPECT_THAT(store->events("/home/other", 0, 100), ElementsAre(testEvent(6, "/home/other/d")));
}

/// A store in a file, used by several connections.
struct PruningFileTest : PruningTest {
    const TestFolder folder;
    // Uses folder, so it has to be declared after it.
    std::string file = folder / "store.sqlite";

    static std::vector<ChangeEvent> manyEvents(std::uint64_t count)
    {
        std::vector<ChangeEvent> events;
        // At most 1,000 different paths, so the size comes from the events and not from the nodes.
        for (std::uint64_t id = 1; id <= count; ++id)
            events.push_back(testEvent(id, "/home/" + std::to_string(id % 1000)));
        return events;
    }
};

TEST_F(PruningFileTest, OthersWriteBetweenTwoBatches)
{
    const auto pruned = JournalStore::open(file, {});
    pruned->append(manyEvents(20'000));
    std::atomic<bool> isDone = false;
    std::atomic<std::int64_t> longestHold = 0; // in batches
    std::thread recorder([&] {
        const auto recording = JournalStore::open(file, {});
        // The IDs start far above the pruned range, so the delete doesn't take what is recorded
        // meanwhile.
        for (std::uint64_t id = 1'000'000; !isDone; ++id) {
            const std::int64_t before = recording->pruneGeneration();
            recording->append({testEvent(id, "/home/live")});
            // The generation rises by one with each batch, so the difference tells how many
            // batches went by while one append waited. A delete that kept the lock throughout
            // would make it about 20.
            longestHold = std::max<std::int64_t>(longestHold, recording->pruneGeneration() - before);
        }
    });
    const Deleted deleted = pruned->deleteRange({0, 20'000}, {1'000, 0.1});
    isDone = true;
    recorder.join();
    EXPECT_EQ(deleted, (Deleted{20'000, 0, 0, 20}));
    EXPECT_LE(longestHold, 3); // one batch, and two for a machine that is busy otherwise
}

TEST_F(PruningFileTest, FreePagesGoBackToTheFileSystem)
{
    const auto journal = JournalStore::open(file, {});
    journal->append(manyEvents(30'000));
    const JournalStore::StorageStats full = journal->storageStats();
    EXPECT_EQ(full.freePages, 0);
    EXPECT_GT(journal->tableSizes().value().at("events"), 30'000 * 20);

    journal->deleteRange({0, 30'000}, {10'000});
    const JournalStore::StorageStats emptied = journal->storageStats();
    EXPECT_GT(emptied.freePages, full.pageCount / 2);
    // The result is in bytes and covers all the pages that were free.
    EXPECT_EQ(journal->incrementalVacuum({100}), emptied.freePages * emptied.pageSize);
    EXPECT_EQ(journal->storageStats().freePages, 0);
    EXPECT_EQ(journal->incrementalVacuum({100}), 0);

    // In WAL mode changed pages may still lie in the log. The checkpoint moves them to the main
    // file and empties the log, and only then does the size of the file match its page count.
    EXPECT_TRUE(journal->checkpoint());
    EXPECT_EQ(std::filesystem::file_size(file + "-wal"), 0u);
    const JournalStore::StorageStats small = journal->storageStats();
    EXPECT_EQ(std::filesystem::file_size(file), static_cast<std::uintmax_t>(small.pageCount * small.pageSize));
}

TEST_F(PruningFileTest, AnOlderFileIsConvertedOnce)
{
    namespace outcome = corvane::vacuum;
    using Options = JournalStore::VacuumMigrationOptions;
    // The mode has to be set and a table made before the store opens the file: once tables exist,
    // SQLite changes over from NONE only with a full VACUUM.
    platform::Database(file, platform::Database::Access::readWrite, 5000)
        .execute("PRAGMA auto_vacuum = NONE; CREATE TABLE other(text TEXT)");
    const auto journal = JournalStore::open(file, {});
    journal->append(manyEvents(20'000));
    journal->deleteRange({0, 10'000}, {10'000});
    EXPECT_FALSE(journal->isIncrementalVacuum());
    EXPECT_EQ(journal->incrementalVacuum({100}), 0);

    const JournalStore::StorageStats stats = journal->storageStats();
    // Sizes are shown in whole megabytes, so 1,500,000 bytes appear as 1. The conversion asks for
    // about twice the size of the file.
    const std::string reason = "1 MB free on the volume, the one-time VACUUM needs about " +
                               std::to_string(2 * stats.pageCount * stats.pageSize / 1'000'000) + " MB";
    const Options full{.freeCapacity = [](const std::string&) { return 1'500'000; }};
    const auto migrate = [&](double now, const Options& options) {
        return journal->migrateToIncrementalVacuum(file, {now}, options);
    };
    EXPECT_EQ(migrate(1000.5, full), JournalStore::IncrementalVacuumMigration(outcome::Skipped{reason}));
    // The time is stored in whole seconds, while the open store still knows the 1000.5.
    EXPECT_EQ(journal->metaValue("incremental_vacuum_attempt_at"), "1000");
    // 85,999.5 seconds later is still too early. The answer repeats the time and reason of the
    // last attempt, even though these options no longer report a full volume.
    EXPECT_EQ(migrate(87'000, {}), JournalStore::IncrementalVacuumMigration(outcome::NotDue{{1000.5}, reason}));
    const auto reopened = JournalStore::open(file, {});
    // A new connection has just the stored value to go by, hence 1000 without the half.
    EXPECT_EQ(reopened->migrateToIncrementalVacuum(file, {87'000}),
        JournalStore::IncrementalVacuumMigration(outcome::NotDue{{1000}, reason}));

    // The clock was set back.
    const auto converted = std::get<outcome::Converted>(migrate(999, {}));
    // 999 lies before the noted attempt, and an attempt in the future must not hold up the next
    // one. std::get throws if the outcome is any other than Converted.
    EXPECT_EQ(converted.bytesBefore, stats.pageCount * stats.pageSize);
    EXPECT_LT(converted.bytesAfter, converted.bytesBefore);
    EXPECT_TRUE(journal->isIncrementalVacuum());
    EXPECT_EQ(migrate(999, {}), JournalStore::IncrementalVacuumMigration(outcome::AlreadyOn()));
    EXPECT_EQ(journal->totalEvents(), 10'000);
}

} // namespace
