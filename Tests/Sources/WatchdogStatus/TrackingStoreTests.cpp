/*
 * Checks what a TrackingStore reader makes of an SQLite store file that is absent, new, filled,
 * without index tables, damaged or locked. The tests create the file with the real store classes,
 * add rows by plain SQL and compare what read() returns for a fixed time. A file that cannot be
 * read must give no value at all, while a readable one without rows gives a value with empty
 * lists.
 */
#include "Platform/Database/Database.h"
#include "Platform/Foundation/Files.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/WatchdogStatus/TrackingStore.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Hole = TrackingStore::Hole;
using HoleKind = TrackingStore::HoleKind;
using Status = ChangeSetRecord::Status;

namespace {

constexpr Time now{1'000'000'000};
using platform::durations::day;

/// A store file as the engine makes it, filled by hand.
struct TrackingStoreTest : testing::Test {
    // The order of these members matters: the path is made from the folder, and the reader from
    // the path. The reader is there before the file is.
    const TestFolder folder;
    const std::string file = folder / "change-index.sqlite";
    TrackingStore::Reader reader{file};

    // Opening both stores on the same path puts the tables of both into one file. They are closed
    // again on return, before a test writes or reads.
    void makeStore()
    {
        const JournalStore journal(file);
        const ChangeIndexStore index(file);
    }
    void write(const std::string& sql)
    {
        // The connection lives for this one statement, so it holds no lock by the time the reader
        // comes.
        platform::Database(file, platform::Database::Access::readWrite, 1000).execute(sql);
    }
    void addSet(const std::string& scope, int older, int newer, const std::string& status)
    {
        write("INSERT INTO change_sets(scope, older_key, newer_key, older, newer, boundary, status, rescan, built_at) "
              "VALUES ('" +
              scope + "', " + std::to_string(older) + ", " + std::to_string(newer) + ", '', '', 'exact', '" + status +
              "', 'none', 0)");
    }
};

} // namespace

TEST_F(TrackingStoreTest, FollowsTheFileAsItComesAndGoes)
{
    EXPECT_EQ(reader.read(now), std::nullopt);
    // A read must not create the file it looks for.
    EXPECT_FALSE(std::filesystem::exists(file));
    makeStore();
    const std::optional<TrackingStore> empty = reader.read(now);
    ASSERT_TRUE(empty);
    EXPECT_GT(empty->fileBytes, 0);
    EXPECT_THAT(empty->sets, IsEmpty());
    std::filesystem::remove(file);
    EXPECT_EQ(reader.read(now), std::nullopt);
}

TEST_F(TrackingStoreTest, ReadsHowFarEachScopesSetsReach)
{
    makeStore();
    // The newest set of a scope counts even if it failed; the complete one before it is not
    // reported.
    addSet("/failed", 10, 20, "complete");
    addSet("/failed", 20, 30, "failed");
    // Two rows come from this scope: the newest set, 40 to 50, and the one at which the unbroken
    // run of complete sets begins, 20 to 30. The failed set before that ends the run.
    addSet("/run", 10, 20, "failed");
    addSet("/run", 20, 30, "complete");
    addSet("/run", 30, 40, "complete");
    addSet("/run", 40, 50, "complete");
    // Here the newest set is also the first of its run, so it is listed once.
    addSet("/first", 10, 20, "pending");
    addSet("/first", 20, 30, "complete");
    EXPECT_THAT(
        reader.read(now)->sets, UnorderedElementsAre(TrackingStore::SetRow{"/failed", {20}, {30}, Status::failed},
                                    TrackingStore::SetRow{"/run", {40}, {50}, Status::complete},
                                    TrackingStore::SetRow{"/run", {20}, {30}, Status::complete},
                                    TrackingStore::SetRow{"/first", {20}, {30}, Status::complete}));
}

TEST_F(TrackingStoreTest, DatesWhatWasLostAndKnowsWhatWasGivenUp)
{
    makeStore();
    // The gaps belong to event store U. The second list holds a count for a gap by its first ID: 3
    // for the gap from 5, 2 for the gap from 12.
    write("INSERT OR REPLACE INTO meta VALUES ('fsevents_store_uuid', 'U'), "
          "('recorder_gaps', 'U|5-9,12-20,300-310'), ('recorder_stuck_gaps', 'U|5:3,12:2')");
    const auto backup = [&](double age, int id) {
        const std::string at = std::to_string((now - age).floorSeconds());
        write("INSERT INTO backups(key, name, root, date, last_event_id, store_uuid) VALUES (" + at + ", '', '', " +
              at + ", " + std::to_string(id) + ", 'U')");
    };
    backup(40 * day, 100);
    backup(35 * day, 200);
    backup(2 * day, 400);
    // The first hole lies between the backups at 100 and 200, so it was over 35 days ago and is
    // left out. A hole without a store ID still counts; one of another store does not.
    write("INSERT INTO holes(from_id, to_id, store_uuid) VALUES (110, 120, 'U'), (210, 220, NULL), (500, NULL, 'U'), "
          "(1, 2, 'another')");
    write("INSERT INTO boundary_samples(at, event_id, store_uuid, backup_running) VALUES (" +
          std::to_string((now - 3 * day).floorSeconds()) + ", 230, 'U', 0)");

    const std::optional<TrackingStore> store = reader.read(now);
    ASSERT_TRUE(store);
    // Each hole is dated by the nearest known events around it. 210 to 220 lies after the backup
    // at 200, 35 days ago, and before the sample at 230, 3 days ago. Nothing follows the open hole
    // from 500, and nothing precedes the gap from 5, so one date stays empty.
    EXPECT_THAT(store->holes, ElementsAre(Hole{{210, 220}, HoleKind::kernelDrop, now - 35 * day, now - 3 * day},
                                  Hole{{500, EventRange::open}, HoleKind::kernelDrop, now - 2 * day, {}},
                                  Hole{{5, 9}, HoleKind::givenUpGap, {}, now - 40 * day}))
        << "an old gap stays known as given up";
    // A count of 2 does not give a gap up yet, and a gap without a count is kept as well.
    EXPECT_THAT(store->keptGaps, ElementsAre(EventRange{12, 20}, EventRange{300, 310}));

    // Event IDs mean something only within their own event store, so gaps noted for U say nothing
    // once the store is V.
    write("UPDATE meta SET value = 'V' WHERE key = 'fsevents_store_uuid'");
    EXPECT_THAT(reader.read(now)->keptGaps, IsEmpty());
}

TEST_F(TrackingStoreTest, StoreWithoutAnIndexHasNoSetsButADamagedOneHasNoFacts)
{
    {
        const JournalStore journal(file);
    }
    ASSERT_TRUE(reader.read(now));
    EXPECT_THAT(reader.read(now)->sets, IsEmpty());
    // Clearing the whole folder also takes away whatever SQLite may have left beside the store.
    std::filesystem::remove_all(folder.path());
    std::filesystem::create_directory(folder.path());
    EXPECT_EQ(reader.read(now), std::nullopt);
    platform::files::writeQuickly(file, std::string(8192, 'x'));
    EXPECT_EQ(reader.read(now), std::nullopt);
}

TEST_F(TrackingStoreTest, ALockedStoreHasNoFactsRatherThanEmptyOnes)
{
    makeStore();
    addSet("/home", 10, 20, "complete");
    // With a write-ahead log, readers get past even an exclusive transaction. Only with a rollback
    // journal does the lock below keep the reader out.
    write("PRAGMA journal_mode = DELETE");
    platform::Database writer(file, platform::Database::Access::readWrite, 1000);
    writer.execute("BEGIN EXCLUSIVE");
    EXPECT_EQ(reader.read(now), std::nullopt);
    writer.execute("COMMIT");
    EXPECT_EQ(reader.read(now)->sets.size(), 1u);
}
