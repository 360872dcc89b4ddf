/*
 * Checks how the backup lists of two destinations become one merged list, and what that does to
 * the change sets stored between neighbouring backups. The fixture's run() plays a whole round: it
 * builds the merged list, saves its points as backups, calls DestinationRun::run and, on a result,
 * makes the update and then calls accept(). The store and the clock live on between rounds, so a
 * later call meets the sets that an earlier one left. The last tests use the plain indexer fixture
 * and check how a catalog's list is recorded against what the index already holds.
 */
#include "Sources/Indexer/DestinationRun.h"
#include "Tests/Sources/Indexer/IndexerTest.h"
#include "Tests/Support/FakeCatalog.h"
#include "Tests/Support/FakeSnapshots.h"
#include "Tests/Support/LogLines.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Backups go to two places, "home" and "work".
class DestinationRunTest : public IndexerTest {
protected:
    struct Listed {
        std::int64_t number;
        const char* destination;
    };

    TMDestination destination(const std::string& id, const std::vector<std::int64_t>& numbers) const
    {
        TMDestination made;
        made.id = id;
        made.isForeign = id == foreign;
        for (const std::int64_t number : numbers)
            made.backupDates.push_back({static_cast<double>(key(number))});
        return made;
    }

    /// One run over the scope, as the application makes it. The updates succeed when `accepts`.
    std::optional<DestinationRun> run(
        const std::vector<std::int64_t>& home, const std::vector<std::int64_t>& work, bool accepts = true)
    {
        const MergedBackupList list = MergedBackupList::build(
            {destination("home", home), destination("work", work)}, indexer.store.get(), now, false);
        listed.clear();
        for (const MergedBackupList::Point& point : list.points) {
            // The number is recovered from the date: a point three hours after key(0) gives
            // backup(3).
            BackupPoint& made = listed.emplace_back(backup((point.key() - key(0)) / hour));
            made.destinationID = point.destinationID;
        }
        for (const BackupPoint& point : listed)
            indexer.store->saveBackup(point);
        lines.clear();
        // The run may add to listed: for a held destination the accepted backups stand in. The
        // update, accept() and names() therefore work on listed and not on list.points.
        const auto run = DestinationRun::run(list, listed, {"/Users"}, indexer, now, lines.log());
        if (run && accepts) {
            // The update has to come before accept(): if it throws, the list is not accepted and
            // the clock does not move.
            update(listed, {.notJudged = run->notJudged, .stats = [this](const auto& told) { stats = told; }});
            released = run->accept(listed, *indexer.store, now);
        }
        now = now + hour;
        return run;
    }

    std::vector<std::string> names() const
    {
        std::vector<std::string> names;
        for (const BackupPoint& point : listed)
            names.push_back(platform::concat((*point.indexKey() - key(0)) / hour, *point.destinationID));
        return names;
    }

    std::string foreign; // the destination whose backups are another computer's
    platform::Time now{static_cast<double>(key(10))};
    std::vector<BackupPoint> listed;
    LogLines lines;
    ChangeIndexer::UpdateStats stats;
    // The result of the last accept(); a round without a run leaves the former value.
    bool released = false;
};

// One destination alone gives no run and no tag tables. Once a second one has a backup, sets join
// neighbours in the merged list whatever disk they are on: 2home and 3work give 2-3.
TEST_F(DestinationRunTest, BeginsWhenASecondDestinationHasBackups)
{
    EXPECT_FALSE(run({1, 2}, {}));
    EXPECT_FALSE(indexer.store->tagTablesExist());
    const auto first = run({1, 2}, {3});
    ASSERT_TRUE(first);
    EXPECT_THAT(lines.texts(),
        ElementsAre("index: several destinations hold backups: the index follows one merged list from now on",
            HasSubstr("index: merged list: 2 destination(s), 3 backups, 0 held, ")));
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 0", "2-3 complete 0"));
    EXPECT_EQ(first->listSignature(*indexer.store, now), first->rebuiltList(*indexer.store, now)->destinationSummary());

    std::vector<BackupPoint> backups;
    EXPECT_THROW(
        DestinationRun::run(MergedBackupList(), backups, {}, indexer, now, nullptr), ChangeIndexStore::StoreError)
        << "a list from before the tags";
}

TEST_F(DestinationRunTest, AnotherComputersBackupsStayOut)
{
    foreign = "work";
    EXPECT_FALSE(run({1, 3}, {2, 4}));
    EXPECT_THAT(names(), ElementsAre("1home", "3home"));
    // The round above gave no run and so made no update; the home sets have to be made here.
    update(listed);

    foreign = ""; // taken over
    EXPECT_TRUE(run({1, 3}, {2, 4}));
    EXPECT_THAT(names(), ElementsAre("1home", "2work", "3home", "4work"));
}

/// Its mark or this computer's was damaged, and the user goes on with a new disk.
TEST_F(DestinationRunTest, ADiskThatBecomesAnotherComputersKeepsItsSets)
{
    run({1, 2, 3}, {});
    update(listed);
    const std::vector<std::string> own = stored();
    ASSERT_THAT(own, ElementsAre("1-2 complete 0", "2-3 complete 0"));

    foreign = "home";
    for (const std::int64_t day : {50, 100}) { // longer than a missing disk is waited for
        // Home still lists 1 to 4, but as another computer's. Backups 1 to 3 stay because sets
        // were made from them earlier, while 4 is new and is left out.
        ASSERT_TRUE(run({1, 2, 3, 4}, {day, day + 1}));
        EXPECT_THAT(names(), testing::IsSupersetOf({"1home", "2home", "3home"}));
        EXPECT_THAT(names(), testing::Not(testing::Contains("4home"))) << "which the other computer made";
        EXPECT_THAT(stored(), testing::IsSupersetOf(own));
    }
    foreign = "";
    run({1, 2, 3}, {100, 101});
    EXPECT_THAT(stored(), testing::IsSupersetOf(own));
}

// Work is indexed up to 6 and then lists 2 alone. That list ends before 6, so it is held and the
// five sets between the six backups stay. The hold is reported as new in its first round and is
// released when 7 appears.
TEST_F(DestinationRunTest, ASuspiciousListIsHeldUntilItsDestinationMovesOn)
{
    run({1, 3, 5}, {2, 4, 6});
    const std::vector<std::string> all = stored();
    ASSERT_EQ(all.size(), 5);

    const auto held = run({1, 3, 5}, {2});
    ASSERT_TRUE(held);
    EXPECT_TRUE(held->newlyHeld);
    EXPECT_THAT(held->notJudged, ElementsAre("work"));
    EXPECT_THAT(lines.texts(),
        testing::Contains(
            HasSubstr("the backup list ends before its newest indexed backup: its last accepted backups stand in")));
    EXPECT_THAT(names(), ElementsAre("1home", "2work", "3home", "4work", "5home", "6work"));
    EXPECT_EQ(stored(), all);

    const auto still = run({1, 3, 5}, {2});
    EXPECT_FALSE(still->newlyHeld);
    EXPECT_FALSE(released);
    EXPECT_EQ(stored(), all);

    run({1, 3, 5}, {2, 4, 6, 7});
    EXPECT_TRUE(released);
}

// Backup 7 is newer than the indexed 6, so nothing is held although 4, 5 and 6 are gone. The
// update throws before accept() is reached, and the stored sets stay as they were.
TEST_F(DestinationRunTest, ANewBackupDoesNotExplainThatOthersAreMissing)
{
    run({1, 3}, {2, 4, 5, 6});
    const std::vector<std::string> all = stored();
    // The destination has moved on, so it is not held; the update then refuses the whole scope.
    EXPECT_THROW(run({1, 3}, {2, 7}), ChangeIndexer::IndexError);
    EXPECT_EQ(stored(), all);
}

TEST_F(DestinationRunTest, SetsThatSpanListedBackupsAreSplit)
{
    run({1, 5}, {3});
    files->add("/Users/a");
    files->add("/Users/b");
    // The two events fall on either side of backup 4, so when 3-5 is split, 3-4 and 4-5 get one
    // entry each.
    journal->all = {
        testEvent(350, "/Users/a", ChangeEvent::Kind::created), testEvent(450, "/Users/b", ChangeEvent::Kind::created)};
    store(3, 5);
    run({1, 5}, {3, 4});
    EXPECT_THAT(stored(), ElementsAre("1-3 complete 0", "3-4 complete 1", "4-5 complete 1"));
    EXPECT_EQ(stats.split, 1);

    store(3, 5);
    // Without coverage the events on either side of 4 can't be told apart, so the wide set stays
    // whole.
    journal->coverage = {};
    run({1, 5}, {3, 4});
    EXPECT_THAT(stored(), ElementsAre("1-3 complete 0", "3-5 complete 1")) << "the events are gone: all or nothing";
    EXPECT_EQ(stats.spanningKept, 1);
}

// MARK: Recording the list

TEST_F(IndexerTest, CompletesListedBackupsFromTheIndex)
{
    BackupPoint mounted = backup(1);
    mounted.root = "/Volumes/Backups/1";
    mounted.volumeFolder = "Data";
    FakeCatalog catalog;
    catalog.backups = {backup(2), mounted, BackupPoint{.name = "undated"}};
    FakeSnapshots snapshots;
    snapshots.fails = true;
    // The catalog gives 2, 1 and an undated backup; the result is in date order and leaves the
    // undated one out.
    EXPECT_EQ(indexer.recordBackupList(catalog, &snapshots), (std::vector{mounted, backup(2)}));
    EXPECT_EQ(snapshots.calls, 0);

    BackupPoint away = testBackup(key(1), std::nullopt);
    away.root = "/Volumes/.timemachine/unknown/1";
    const BackupPoint unknown = testBackup(key(3), std::nullopt);
    catalog.backups = {away, unknown};
    // These records lie just before and just after backup 3, at events 290 and 310, and so give
    // the range in which its own place is estimated.
    indexer.store->write({platform::Time{static_cast<double>(key(3)) - 1}, 290, "A"});
    indexer.store->write({platform::Time{static_cast<double>(key(3)) + 10}, 310, "A"});
    catalog.backups[1].snapshotDate = platform::Time{static_cast<double>(key(3))};
    const std::vector<BackupPoint> recorded = indexer.recordBackupList(catalog, &snapshots);
    EXPECT_EQ(recorded[0], mounted);
    EXPECT_EQ(recorded[1].boundaryEstimate, (ClosedEventRange{290, 310}));
    EXPECT_EQ(indexer.store->checkedBackups().size(), 3);
}

// The reads of backup 2 survive a list that holds 1 alone, since it ends before the newest indexed
// backup. With 3 listed the destination has moved on, 2 counts as gone and its reads are dropped.
TEST_F(IndexerTest, AListThatWillBeRefusedCostsNoReads)
{
    BackupObservation read;
    read.backupKey = key(2);
    read.path = "/Users/a";
    indexer.store->saveBackupReads({read});
    store(1, 2);
    FakeCatalog catalog;
    catalog.backups = backups({1});
    indexer.recordBackupList(catalog, nullptr);
    EXPECT_THAT(indexer.store->backupReadKeys(), ElementsAre(key(2)));
    catalog.backups = backups({1, 3});
    indexer.recordBackupList(catalog, nullptr);
    EXPECT_THAT(indexer.store->backupReadKeys(), IsEmpty());
}

} // namespace
} // namespace corvane
