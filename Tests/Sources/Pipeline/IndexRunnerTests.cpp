/*
 * Drives the index runner one check at a time, with a fake catalog, fake backup activity and a
 * clock that the tests move by hand. A check runs the indexer, finds nothing to do, fails or is
 * deferred, and it leaves state behind that decides about the next one: waits, delays after
 * failures and messages already logged. The checks of a test therefore build on each other and
 * can't be reordered. Afterwards the tests compare the outcome, the state, the stored sets and the
 * log.
 */
#include "Sources/Pipeline/IndexRunner.h"
#include "Tests/Sources/Indexer/IndexerTest.h"
#include "Tests/Sources/Pipeline/FakeActivity.h"
#include "Tests/Support/FakeCatalog.h"
#include "Tests/Support/LogLines.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

namespace corvane {
namespace {

using platform::Time;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Kind = IndexRunner::Outcome::Kind;
using Deferred = IndexDeferral::Kind;

struct IndexRunnerTest : IndexerTest {
    const TestFolder folder;
    // Has to stay below folder, which its initializer uses.
    const std::string lockFile = folder / "store.index-lock";
    const std::shared_ptr<FakeCatalog> catalog = std::make_shared<FakeCatalog>();
    const std::shared_ptr<FakeActivity> activity = std::make_shared<FakeActivity>();
    // The runner calls this through a lambda that reads the member each time, so a test can
    // replace it without making a new runner.
    std::function<BackupListHead()> listCheck;
    std::optional<std::string> signature;
    std::optional<std::string> blocker;
    int begun = 0;
    // Called when the runner asks for its indexer and catalog, so after it has decided to run and
    // before anything is indexed.
    std::function<void()> whenRunning;
    Time now{static_cast<double>(key(10))};
    LogLines lines;
    std::optional<IndexRunner> runner;

    IndexRunnerTest()
    {
        listCheck = [this] {
            BackupListHead head{.signature = signature};
            if (!catalog->backups.empty())
                head.latest = catalog->backups.back().date;
            return head;
        };
        makeRunner();
    }
    // The store is handed over here, so a test that replaces indexer.store has to call this again.
    // The indexer, the catalog, the clock and the list check are looked up at each use.
    void makeRunner()
    {
        runner.emplace(IndexRunner::Services{.store = indexer.store,
            .makeRun =
                [this] {
                    if (whenRunning)
                        whenRunning();
                    return IndexRunner::Run{indexer, catalog};
                },
            .scopes = {"/Users"},
            .listCheck = [this] { return listCheck(); },
            .activity = activity,
            .indexLock = std::make_shared<FileLock>(lockFile),
            .now = [this] { return now; },
            .log = lines.log()});
    }

    IndexRunner::Outcome check()
    {
        return runner->check([this] { return blocker; }, [this] { ++begun; });
    }
    IndexRunnerState state() const { return runner->state(); }
};

TEST_F(IndexRunnerTest, RunsWhenTheBackupListHasChanged)
{
    EXPECT_EQ(check().kind, Kind::upToDate) << "there are no backups";
    EXPECT_EQ(state().lastCheck, now);

    signature = "a";
    catalog->backups = backups({1, 2, 3});
    // Three backups make two pairs, hence two sets and two backups in the run, while all three
    // keys count as accepted.
    EXPECT_EQ(check().kind, Kind::ran);
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 0", "2-3 complete 0"));
    EXPECT_EQ(begun, 1);
    EXPECT_EQ(state().runs, 1);
    EXPECT_EQ(state().lastIndexedBackup, backup(3).date);
    EXPECT_EQ(state().lastRunBackups, 2);
    EXPECT_EQ(state().lastAcceptedKeys, (std::set<std::int64_t>{key(1), key(2), key(3)}));
    EXPECT_FALSE(state().running);
    EXPECT_THAT(lines.take(PipelineLogLevel::info),
        ElementsAre("info: index: 3 backups (3 exact, 0 estimated): /Users: 2 set(s) built or marked, 2 complete "
                    "(0.0 s)"));

    EXPECT_EQ(check().kind, Kind::upToDate);
    // The newest backup is still the third, so only the signature shows the change. Its absence,
    // two lines below, is no reason to run.
    signature = "b"; // an older backup went
    EXPECT_EQ(check().kind, Kind::ran);
    signature.reset();
    EXPECT_EQ(check().kind, Kind::upToDate);
}

TEST_F(IndexRunnerTest, WaitsForABackupButNotForever)
{
    catalog->backups = backups({1, 2});
    activity->isRunning = true;
    // Never shows up in the outcome while a backup runs: the running backup is the reason given.
    blocker = "not asked";
    for (int checks = 0; checks < 2; ++checks) {
        EXPECT_EQ(check().deferral, IndexDeferral{.kind = Deferred::backupRunning});
        EXPECT_EQ(state().waitingFor, IndexWait::backup);
        // The deadline is counted from the first deferred check. The second check comes 900 s
        // later and must not push it back.
        EXPECT_EQ(state().waitEndsBy, (Time{static_cast<double>(key(10)) + 1800}));
        now = now + 900;
    }
    // Two deferred checks for the same reason give one line.
    EXPECT_THAT(lines.take(), ElementsAre("info: index: waiting: a backup is running"));
    // The clock now stands at the deadline, 2 × 900 s = 1800 s after the first check, and the
    // backup is still running. Only the blocker goes, so the run that follows is due to the end of
    // the wait.
    blocker.reset();
    EXPECT_EQ(check().kind, Kind::ran);
    EXPECT_FALSE(state().deferred || state().waitingFor || state().waitEndsBy);
}

TEST_F(IndexRunnerTest, WaitsForWhatBlocksItButNotForever)
{
    catalog->backups = backups({1, 2});
    blocker = "the journal is being filled";
    EXPECT_EQ(check().deferral, (IndexDeferral{.kind = Deferred::blocked, .message = *blocker}));
    // 1800 s are the 30 minutes named in the notice. The blocker is still there.
    now = now + 1800;
    lines.take();
    EXPECT_EQ(check().kind, Kind::ran);
    EXPECT_EQ(lines.take().front(), "notice: index: waited 30 min for: the journal is being filled; running anyway");
}

TEST_F(IndexRunnerTest, LeavesTheIndexToOthersThatUpdateIt)
{
    catalog->backups = backups({1, 2});
    // A second lock object on the same file shuts the runner out even within one process, so it
    // can play another process.
    FileLock other(lockFile);
    ASSERT_TRUE(other.lock());
    EXPECT_EQ(check().deferral, IndexDeferral{.kind = Deferred::indexLocked});
    EXPECT_EQ(state().waitingFor, IndexWait::indexLock);
    // Unlike the other waits, this one has no deadline: the runner goes on only when the lock is
    // released.
    EXPECT_FALSE(state().waitEndsBy);
    other.unlock();
    EXPECT_EQ(check().kind, Kind::ran);
    EXPECT_TRUE(other.lock()) << "it is free again";
}

TEST_F(IndexRunnerTest, TellsAnUnreadableIndexFromUnreadablePreferences)
{
    catalog->backups = backups({1, 2});
    const auto works = listCheck;
    // The type of the exception makes the difference: a StoreError is blamed on the index, another
    // exception on missing access to the preferences.
    listCheck = []() -> BackupListHead { throw ChangeIndexStore::StoreError(1, "broken"); };
    EXPECT_EQ(
        check().deferral, (IndexDeferral{.kind = Deferred::indexUnreadable, .message = "change index store: broken"}));
    // The optional is empty, because a broken index tells nothing about the access. Further down
    // it holds the value false, which is why it is compared there.
    EXPECT_FALSE(state().fullDiskAccess);
    // Repeats the failure to show that it isn't logged twice.
    check();
    EXPECT_THAT(
        lines.take(), ElementsAre("error: index: waiting: the index can't be read: change index store: broken"));

    listCheck = []() -> BackupListHead { throw std::runtime_error("not permitted"); };
    EXPECT_EQ(check().deferral, IndexDeferral{.kind = Deferred::noFullDiskAccess});
    check();
    EXPECT_EQ(state().fullDiskAccess, false);
    EXPECT_EQ(state().waitingFor, IndexWait::fullDiskAccess);
    EXPECT_THAT(lines.take(), ElementsAre("error: index: can't read the Time Machine preferences (not permitted); "
                                          "without Full Disk Access the index doesn't run. Recording continues."));
    listCheck = works;
    EXPECT_EQ(check().kind, Kind::ran);
    EXPECT_EQ(lines.take().front(), "notice: index: the Time Machine preferences are readable again");
}

TEST_F(IndexRunnerTest, TriesAFailedRunLessAndLessOften)
{
    catalog->backups = backups({1, 2});
    catalog->error = "gone";
    // The delay doubles from 300 s up to 9600 s. The next step would be 19,200 s, so it is capped
    // at 14,400 s and stays there.
    for (const double delay : {300, 600, 1200, 2400, 4800, 9600, 14'400, 14'400}) {
        EXPECT_EQ(check().error, "index: reading the backups failed: gone");
        EXPECT_EQ(state().retryAt, now + delay);
        // One second before its end the delay still holds, and the deferral names the unchanged
        // end. One second later the next round's check really tries again.
        now = now + (delay - 1);
        EXPECT_EQ(check().deferral, (IndexDeferral{.kind = Deferred::backingOff, .until = now + 1}));
        now = now + 1;
    }
    EXPECT_THAT(lines.take(), ElementsAre("error: index: reading the backups failed: gone")) << "it is said once";
    EXPECT_EQ(state().runs, 0);

    EXPECT_EQ(check().kind, Kind::failed);
    // A changed list overrides the delay that the failure just set, and the delays start again at
    // 300 s.
    catalog->backups = backups({1, 2, 3});
    EXPECT_EQ(check().kind, Kind::failed) << "a new backup is tried at once";
    EXPECT_EQ(state().retryAt, now + 300);
    // Seen from the day before, the retry lies a day and 300 s ahead. The runner must not wait for
    // that.
    now = now - 86'400;
    catalog->error.clear();
    EXPECT_EQ(check().kind, Kind::ran) << "the clock was set back";
    EXPECT_EQ(state().consecutiveFailures, 0);
    EXPECT_FALSE(state().retryAt);
}

TEST_F(IndexRunnerTest, AScopeThatFailsDoesNotKeepOthersFromTheirs)
{
    store(5, 6); // the list knows neither: it was replaced
    store(6, 7);
    store(7, 8);
    // This scope isn't among the configured ones; the runner finds it through its stored set. Both
    // ends of the set are in the new list, so it can be continued: with 2-3 and 3-9 it has three
    // sets.
    ChangeSetRecord other = ChangeSetRecord::between("/Other", backup(1), backup(2));
    other.status = Status::complete;
    indexer.store->replaceSet(other, {});
    catalog->backups = backups({1, 2, 3, 9});

    const IndexRunner::Outcome outcome = check();
    EXPECT_EQ(outcome.kind, Kind::failed);
    EXPECT_THAT(outcome.error, HasSubstr("/Users: "));
    EXPECT_THAT(outcome.error, HasSubstr("refusing to update: "));
    EXPECT_EQ(state().lastError, outcome.error);
    EXPECT_THAT(state().scopes, ElementsAre("/Other", "/Users"));
    EXPECT_TRUE(state().listReplaced);
    EXPECT_EQ(state().behindSince, backup(9).date);
    EXPECT_EQ(indexer.store->changeSets("/Other").size(), 3U);
    // One scope that refuses the list is enough to leave this unset, although the other was
    // updated.
    EXPECT_FALSE(state().lastAcceptedRun);

    lines.take();
    // Passes the delay after the failure. Without it the check would be deferred and wouldn't show
    // that a repeated error stays quiet.
    now = now + 300;
    EXPECT_EQ(check().kind, Kind::failed);
    EXPECT_THAT(lines.take(PipelineLogLevel::info), IsEmpty()) << "nothing new";
}

TEST_F(IndexRunnerTest, ScopesThatCanNotBeReadAreNotPassedOver)
{
    const std::string file = folder / "store.sqlite";
    // The store needs a file here, so that a second connection can change its tables.
    indexer.store = std::make_shared<ChangeIndexStore>(file);
    makeRunner();
    catalog->backups = backups({1, 2});
    platform::Database raw(file, platform::Database::Access::readWrite, 5000);
    // While the table is hidden, the runner can't read the stored scopes. The hook brings it back
    // before the indexer starts, so the configured scope is indexed although the outcome reports
    // the error.
    raw.execute("ALTER TABLE change_sets RENAME TO hidden");
    whenRunning = [&raw] { raw.execute("ALTER TABLE hidden RENAME TO change_sets"); };
    EXPECT_THAT(check().error, StartsWith("scopes: change index store: "));
    EXPECT_THAT(stored(), ElementsAre("1-2 complete 0")) << "the others are indexed";
    // The table has its name again, so a second renaming would throw.
    whenRunning = nullptr;
    now = now + 300;
    EXPECT_EQ(check().kind, Kind::ran);
}

TEST(IndexDeferralTest, IsDescribedTheSameEverywhere)
{
    // The time is written in UTC and in whole seconds, so the text doesn't depend on the local
    // time zone.
    const IndexDeferral deferral{.kind = Deferred::backingOff, .until = {1'738'315'800}};
    EXPECT_EQ(deferral.description(), "backing off after failed runs until 2025-01-31T09:30:00Z");
}

} // namespace
} // namespace corvane
