/*
 * Runs the retention pass against a real journal and index that share one SQLite file, while the
 * clock, the backup list and the accepted keys come from fixture members. The runner asks for
 * those through lambdas, so a test sets up a situation by assigning a member before the next
 * run(). What a pass did is then read from the journal's event count, the runner's state and the
 * log lines.
 */
#include "Sources/Pipeline/RetentionRunner.h"
#include "Tests/Sources/Pipeline/FakeEventSource.h"
#include "Tests/Sources/Pipeline/StoreTest.h"
#include "Tests/Support/LogLines.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;
using testing::StartsWith;

struct RetentionRunnerTest : StoreTest {
    const std::shared_ptr<FakeEventSource> source = std::make_shared<FakeEventSource>();
    std::function<MergedBackupList()> backupList = [this] { return list({1, 2, 3, 4}, now); };
    std::optional<std::set<std::int64_t>> accepted;
    Time now{100.0 * day};
    LogLines lines;
    // Must stay below source and lines, which its initializer reads at once. The lambdas read
    // backupList, accepted and now at the call, so a test can replace even the list function after
    // construction.
    RetentionRunner runner{{.journal = journal,
        .index = index,
        .source = source,
        .backupList = [this] { return backupList(); },
        .lastAcceptedKeys = [this] { return SharedOptional<std::set<std::int64_t>>(accepted); },
        .indexLock = std::make_shared<FileLock>(file + ".index-lock"),
        .now = [this] { return now; },
        .log = lines.log(),
        .pause = 0}};

    RetentionRunnerTest()
    {
        addSet(1, 2);
        addSet(2, 3);
        addSet(3, 4);
    }
};

TEST_F(RetentionRunnerTest, DeletesOnceADayWhatTheIndexDoesNotNeed)
{
    index->saveBackup(testBackup(-50 * day, 1, "B")); // nothing needs it
    accepted = {4 * day};
    const auto report = runner.run();
    ASSERT_TRUE(report);
    EXPECT_GT(report->events, 0);
    EXPECT_EQ(journal->eventCount({0, 500}), 500 - report->events);
    // Ranges leave out their lower end: 301 to 400 belong to the set from day 3 to day 4, and 401
    // to 500 come after it.
    EXPECT_EQ(journal->eventCount({300, 500}), 200) << "of the newest set and what follows it";

    const RetentionRunnerState state = runner.state();
    EXPECT_EQ(state.lastRun, now);
    EXPECT_THAT(state.lastSummary, Optional(StartsWith("1 backup row(s) cleaned up; deleted ")));
    EXPECT_EQ(state.lastBackupsCleanup, now);
    EXPECT_EQ(index->backupKeys().size(), 4U);
    EXPECT_EQ(lines.take().front(), "info: retention: " + *state.lastSummary);

    // One second short of a day the pass is refused and the state stays as it was; at 86,400
    // seconds it is due.
    now = now + 86'399;
    EXPECT_FALSE(runner.run());
    EXPECT_EQ(runner.state(), state);
    now = now + 1;
    EXPECT_TRUE(runner.run());
}

TEST_F(RetentionRunnerTest, DeletesNothingOfAnotherEventStoreOrWhileTheIndexIsInUse)
{
    source->uuid = "C";
    // The refused pass records its time, yet is tried again after a second instead of a day, and
    // the repeated error is logged once.
    for (int passes = 0; passes < 2; ++passes) {
        now = now + 1;
        EXPECT_FALSE(runner.run());
        EXPECT_EQ(runner.state().lastRun, now);
    }
    EXPECT_THAT(lines.take(),
        ElementsAre("error: retention: the journal's FSEvents store (A) is not the live one (C); not pruning"));

    source->uuid = "A";
    // Holds the runner's own lock file. Unlike the wrong event store, this leaves even lastRun
    // alone, so the pass can follow at the same time of the clock once the lock is free.
    FileLock other(file + ".index-lock");
    ASSERT_TRUE(other.lock());
    const RetentionRunnerState before = runner.state();
    EXPECT_FALSE(runner.run());
    EXPECT_EQ(runner.state(), before);
    EXPECT_THAT(lines.take(), IsEmpty());
    EXPECT_EQ(journal->eventCount({0, 500}), 500);
    other.unlock();
    EXPECT_TRUE(runner.run());
    EXPECT_FALSE(runner.state().lastError);
}

TEST_F(RetentionRunnerTest, APassThatCanNotReadTheIndexDeletesNothingAndIsDueAgain)
{
    platform::Database raw(file, platform::Database::Access::readWrite, 5000);
    // Makes the index's queries fail. The clock doesn't move before the last run, so a failed pass
    // must not use up the day.
    raw.execute("ALTER TABLE change_sets RENAME TO hidden");
    EXPECT_FALSE(runner.run());
    EXPECT_TRUE(runner.state().lastError);
    EXPECT_EQ(journal->eventCount({0, 500}), 500);
    raw.execute("ALTER TABLE hidden RENAME TO change_sets");
    EXPECT_TRUE(runner.run());
}

TEST_F(RetentionRunnerTest, AnUnreadableBackupListCleansUpNoBackups)
{
    accepted = {4 * day};
    backupList = []() -> MergedBackupList { throw ChangeIndexStore::StoreError(1, "broken"); };
    EXPECT_TRUE(runner.run());
    EXPECT_EQ(lines.take().front(),
        "info: retention: the index's own tables (the destinations' held backups) can't be read; given up without its "
        "checks");
    // The pass counts as done, but without a readable list the cleanup of backups leaves no time
    // behind.
    EXPECT_FALSE(runner.state().lastBackupsCleanup);
}

} // namespace
} // namespace corvane
