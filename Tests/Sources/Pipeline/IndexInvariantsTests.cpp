/*
 * Compares the consistency report on an index and its journal with stores that are in order or
 * damaged on purpose. A test stores change sets, breaks something where it needs to, and checks
 * the report's counters and detail lines. The fixture's check gathers the inputs, lets the test
 * alter them through adapt and runs the real check on another thread. Backups are named by day
 * numbers, and their keys are seconds: day 1 is 86400.
 */
#include "Sources/Pipeline/IndexInvariants.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Tests/Sources/Pipeline/StoreTest.h"

#include <gmock/gmock.h>

#include <future>

namespace corvane {
namespace {

using IndexInvariants::Reason;
using IndexInvariants::Report;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;

struct IndexInvariantsTest : StoreTest {
    Time now{5.5 * day}; // nothing is old enough to be deleted
    std::unique_ptr<BackupScanStore> scanStore;
    // Called last before the check, so it can override what the fixture filled in. It stays in
    // place for later checks of the same test until it is replaced.
    std::function<void(IndexInvariants::Inputs&)> adapt = [](IndexInvariants::Inputs&) {};

    Report check(const MergedBackupList& backups)
    {
        IndexInvariants::Inputs inputs{.store = *index, .journal = *journal, .list = backups, .now = now};
        inputs.scanStore = scanStore.get();
        adapt(inputs);
        // The check refuses to run on the main thread. Waiting in get() keeps the captured inputs
        // alive and rethrows here what the check threw.
        return std::async(std::launch::async, [&inputs] { return IndexInvariants::check(inputs); }).get();
    }
    Report check(const std::vector<std::int64_t>& days) { return check(list(days, now)); }
};

TEST_F(IndexInvariantsTest, AHealthyStoreIsClean)
{
    addSet(1, 2);
    addSet(2, 3);
    addSet(3, 4);
    const Report report = check({1, 2, 3, 4});
    EXPECT_TRUE(report.isClean()) << testing::PrintToString(report.details);
    EXPECT_THAT(report.details, IsEmpty());
    EXPECT_EQ(report.summary().front(), (std::pair<std::string, std::string>("unlisted set ends", "0")));
}

TEST_F(IndexInvariantsTest, FindsSetsThatDoNotFitTheListOrEachOther)
{
    // A set from day 1 to day 3 passes over the listed day 2. That is counted as spanning, but it
    // becomes a problem only when the next set, from day 1 to day 2, ends inside it.
    addSet(1, 3);
    EXPECT_EQ(check({1, 2, 3}).spanning, 1);
    addSet(1, 2);
    Report report = check({1, 2, 3, 4});
    EXPECT_EQ(report.overlaps, 1);
    EXPECT_EQ(report.badSpanning, 1);
    EXPECT_THAT(report.details, ElementsAre("R2 /home: 86400→259200 overlaps 86400→172800",
                                    "R3 /home: 86400→259200 spans 1 listed backup(s) but is not alone (a set ends "
                                    "inside it)"));
    // Day 1 has left the list. Both sets start there, yet the key is counted once.
    report = check({2, 3, 4});
    EXPECT_EQ(report.unlistedEnds, 1);
    EXPECT_EQ(report.details.front(), "R1 /home: unlisted set ends [86400]");
    EXPECT_FALSE(report.isClean());
}

TEST_F(IndexInvariantsTest, WaitsAWeekForAListThatTheIndexerRefuses)
{
    addSet(1, 2);
    addSet(2, 3);
    // The sets end at days 1, 2 and 3. With only day 3 listed, two ends are unlisted, but they
    // wait instead of counting as errors.
    EXPECT_EQ(check({3}).awaitingAcceptance, 2) << "nothing is paired yet";
    now = Time{1000.0 * day};
    EXPECT_EQ(check({1, 2}).awaitingAcceptance, 1) << "the list ends early, and nothing came later";

    // The week runs from the first new backup, at day 3.2, and so ends at day 10.2: at 10.1 all
    // three set ends still wait, at 10.3 they are reported. Counted from the backup at 3.5 it
    // would end at 10.5, and the last expectation would fail.
    TMDestination replaced{.id = "disk", .backupDates = {{3.2 * day}, {3.5 * day}}};
    now = Time{10.1 * day};
    EXPECT_EQ(check(MergedBackupList::build({replaced}, std::nullopt, now)).awaitingAcceptance, 3);
    now = Time{10.3 * day};
    EXPECT_EQ(check(MergedBackupList::build({replaced}, std::nullopt, now)).unlistedEnds, 3);
}

TEST_F(IndexInvariantsTest, FindsWhatCleanUpsLeft)
{
    addSet(1, 2);
    now = Time{100.0 * day};
    index->saveBackup(testBackup(5 * day, 1, "B"));
    index->saveBackupReads({{"/home/a", 7 * day, std::nullopt, BackupObservation::State::absent, std::nullopt,
        std::nullopt, BackupObservation::Source::backupDisk, now}});
    // Both the recorded cleanup and the one to compare with know only days 1 and 2, so the backup
    // row of day 5 and the read of day 7 are leftovers.
    adapt = [&](IndexInvariants::Inputs& inputs) {
        inputs.retention.lastBackupsCleanup = now;
        inputs.retention.lastBackupsCleanupListed = {day, 2 * day};
        inputs.checksCleanup = IndexInvariants::Keys{day, 2 * day};
    };
    scanStore = BackupScanStore::openInMemory();
    // 8640000 is day 100 in seconds, the same moment as now. The check recorded at second 1000 is
    // therefore older than 90 days.
    scanStore->setMeta("checksCleanedAt", "8640000");
    scanStore->recordCheck({.kind = BackupScanStore::Check::Kind::skipped, .checkedAt = {1000}, .outcome = "ok"}, {});
    const Report report = check({1, 2});
    EXPECT_EQ(report.unlistedReads, 1);
    EXPECT_EQ(report.staleBackupRows, 1);
    EXPECT_EQ(report.scanProblems, 1);
    EXPECT_THAT(report.details,
        testing::IsSupersetOf({"R4: backup reads of unlisted backups [604800]",
            "R5: backup rows the cleanup would delete [432000]", "R7: 1 check(s) older than 90 days kept"}));
}

TEST_F(IndexInvariantsTest, ComparesTheTagsOfDestinations)
{
    addSet(1, 2);
    const std::vector<TMDestination> disks{disk({1, 2}, "one"), disk({3}, "two")};
    MergedBackupList merged = MergedBackupList::build(disks, std::nullopt, now);
    ASSERT_TRUE(merged.isMerged);
    index->storeDestinationTags(merged, now);
    index->tagListed(merged.points);
    // The first build had no stored tags to go by. This one gets them, and the report has to agree
    // with it.
    merged = MergedBackupList::build(disks, index->loadDestinationTags(), now);
    EXPECT_EQ(check(merged).tagProblems, 0) << testing::PrintToString(check(merged).details);

    // A second connection removes the tag of day 1 behind the store's back, while the merged list
    // stays as it was.
    platform::Database raw(file, platform::Database::Access::readWrite, 5000);
    raw.execute("DELETE FROM index_listed WHERE key = 86400");
    const Report report = check(merged);
    EXPECT_EQ(report.tagProblems, 1);
    EXPECT_THAT(report.details, ElementsAre("R6: set ends without a tag [86400]"));
}

TEST_F(IndexInvariantsTest, AccountsForEveryEventOfTheJournal)
{
    Report report = check(std::vector<std::int64_t>{});
    EXPECT_EQ(report.kept[Reason::noIndexYet], 1);
    EXPECT_TRUE(report.isClean());

    // Between these two sets lies a pair that the index doesn't build any more.
    addSet(1, 2);
    addSet(3, 4);
    // With a horizon of one day, the pair of days 2 and 3 is too old at day 5.5 to be built. Its
    // events, above 200 and up to 300, belong to no set and have no reason to be kept: 100
    // orphans.
    adapt = [](IndexInvariants::Inputs& inputs) { inputs.horizon = 86'400; };
    report = check({1, 2, 3, 4});
    EXPECT_EQ(report.orphanEvents, 100);
    EXPECT_THAT(report.orphanRanges, ElementsAre(EventRange{200, 300}));
    EXPECT_THAT(report.details.back(), testing::StartsWith("J1: 100 orphan event(s) in (200, 300]"));
    EXPECT_EQ(report.kept[Reason::notBackedUpYet], 1);

    adapt = [](IndexInvariants::Inputs& inputs) {
        inputs.horizon = 86'400;
        // The count stops at the cap, so the summary gives 30 as a lower bound for the 100 events.
        inputs.caps = {.eventsPerRange = 30};
    };
    report = check({1, 2, 3, 4});
    EXPECT_EQ(report.summary().back().second, "≥ 30");

    // Ten days reach back beyond the gap: its pair can still be built, so the same events are kept
    // for a reason.
    adapt = [](IndexInvariants::Inputs& inputs) { inputs.horizon = 10.0 * day; };
    report = check({1, 2, 3, 4});
    EXPECT_GT(report.kept[Reason::unbuiltPair], 0);
    EXPECT_EQ(report.orphanEvents, 0);
}

TEST_F(IndexInvariantsTest, NeverCallsCleanWhatItCouldNotRead)
{
    const MergedBackupList backups = list({1, 2}, now);
    EXPECT_THROW(IndexInvariants::check({.store = *index, .journal = *journal, .list = backups, .now = now}),
        IndexInvariants::OnMainThread);
    // The failed read has to reach the caller as an exception. A report with zero counts would
    // look like a healthy store.
    platform::Database(file, platform::Database::Access::readWrite, 5000).execute("DROP TABLE change_sets");
    EXPECT_THROW(check(backups), ChangeIndexStore::StoreError);
}

} // namespace
} // namespace corvane
