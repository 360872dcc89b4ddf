/*
 * Runs a whole pipeline on an executor whose clock the tests move, so hours pass at once. The
 * fixture's make() connects a journal and an index from the store fixture with fake events,
 * backups and files. The tests then start the pipeline, advance the clock and read its status.
 * Each advance runs the due steps on a thread of its own and joins it, so nothing is still running
 * when the results are compared.
 */
#include "Platform/Threads/ManualExecutor.h"
#include "Sources/Pipeline/Pipeline.h"
#include "Tests/Sources/Indexer/IndexerTest.h"
#include "Tests/Sources/Pipeline/FakeActivity.h"
#include "Tests/Sources/Pipeline/FakeEventSource.h"
#include "Tests/Sources/Pipeline/StoreTest.h"
#include "Tests/Support/FakeCatalog.h"
#include "Tests/Support/LogLines.h"

#include <gmock/gmock.h>

#include <thread>

namespace corvane {
namespace {

using platform::Time;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

struct PipelineTest : StoreTest {
    platform::ManualExecutor executor{{10.0 * day}};
    const std::shared_ptr<FakeEventSource> source = std::make_shared<FakeEventSource>();
    const std::shared_ptr<FakeActivity> activity = std::make_shared<FakeActivity>();
    std::vector<std::int64_t> days; // of the backups that Time Machine lists
    int listChecks = 0;
    // Read by make(), so a test that changes it has to make a new pipeline.
    double checkInterval = 300;
    LogLines lines;
    // Has to stay the last member: make() uses those above, and they must still exist when the
    // pipeline is destroyed.
    std::shared_ptr<Pipeline> pipeline = make();

    std::shared_ptr<Pipeline> make()
    {
        const auto queue = std::make_shared<DispatchSamplingScheduler>(executor);
        Pipeline::Services services{.journal = journal, .indexStore = index, .source = source};
        services.timeMachine = {.makeCatalog =
                                    [this](const std::optional<std::string>&, const TimeMachineSources::Index&) {
                                        // Built from the days as they are at the call, so a test
                                        // can add backups while the pipeline is running.
                                        std::vector<BackupPoint> points;
                                        for (const std::int64_t number : days)
                                            points.push_back(backup(number));
                                        return std::make_shared<FakeCatalog>(points);
                                    },
            .listCheck =
                [this](ChangeIndexStore&) {
                    ++listChecks;
                    return days.empty() ? BackupListHead() : BackupListHead{.latest = backup(days.back()).date};
                },
            .backupList = [this](ChangeIndexStore&) { return list(days, executor.now()); },
            .destinations = [this] { return std::vector{disk(days)}; }};
        services.makeIndexer = [this](const std::optional<std::string>& storeUUID) {
            ChangeIndexer indexer;
            indexer.store = index;
            indexer.journal = journal;
            indexer.builder.fs = std::make_shared<FakeFiles>();
            indexer.currentStoreUUID = storeUUID;
            indexer.now = executor.clock();
            return indexer;
        };
        services.activity = activity;
        // All four roles share one queue, so steps of different roles don't overlap and their
        // order can be repeated.
        services.control = services.work = services.filler = services.leftoverWork = queue;
        services.now = executor.clock();
        services.log = lines.log();
        PipelineConfiguration configuration(file, {scope});
        configuration.indexCheckInterval = checkInterval;
        return std::make_shared<Pipeline>(configuration, std::move(services));
    }

    /// The engine's steps never run on the main thread.
    void advance(double seconds)
    {
        std::thread([&] { executor.advance(seconds); }).join();
    }
    // Tries to take the lock through a temporary object, which ends with this statement.
    static bool isFree(const std::string& lockFile) { return FileLock(lockFile).lock(); }
};

TEST_F(PipelineTest, RecordsIndexesAndChecksItselfFromItsStartToItsStop)
{
    days = {8, 9};
    EXPECT_FALSE(pipeline->status().recorderLockTried);
    pipeline->start();
    // A second start must not double anything: there is one index run below, and later one list
    // check per interval.
    pipeline->start();
    // Runs what is due now without moving the clock.
    advance(0);
    PipelineStatus status = pipeline->status();
    EXPECT_TRUE(status.recorderLockHeld);
    EXPECT_EQ(status.startedAt, executor.now());
    // Catching up begins at the oldest listed backup, day 8, whose event ID is 800: the fixture
    // counts 100 events a day.
    EXPECT_EQ(status.catchUpFrom, 800U);
    EXPECT_EQ(status.catchUpFromBackup, backup(8).date);
    EXPECT_EQ(status.index.runs, 1);
    EXPECT_EQ(status.nextIndexCheck, executor.now() + 300);
    EXPECT_FALSE(isFree(file + ".recorder-lock"));
    // 259200 s are three days.
    EXPECT_EQ(journal->metaValue("app_index_horizon_seconds"), "259200");
    ASSERT_TRUE(pipeline->lastInvariantCheck()) << testing::PrintToString(lines.take());
    EXPECT_EQ(pipeline->status(), status);

    EXPECT_FALSE(status.retention.lastRun);
    advance(600);
    // The checks came at 0, 300 and 600 s.
    EXPECT_EQ(listChecks, 3) << "one more every five minutes";
    status = pipeline->status();
    // Nothing was cleaned up at the start. The latest run carries the present time, so it came
    // exactly 600 s after it.
    EXPECT_EQ(status.retention.lastRun, executor.now());
    EXPECT_EQ(pipeline->lastInvariantCheck()->at, executor.now());

    pipeline->stop(1);
    EXPECT_TRUE(isFree(file + ".recorder-lock"));
    // Long enough for three more checks, had the stop left a timer behind.
    advance(1000);
    EXPECT_EQ(listChecks, 3);
}

TEST_F(PipelineTest, IndexesWhileAnotherProcessRecords)
{
    // Holds the recorder lock in place of another process. Only recording depends on it, so the
    // list is checked all the same.
    FileLock other(file + ".recorder-lock");
    ASSERT_TRUE(other.lock());
    pipeline->start();
    advance(0);
    EXPECT_EQ(listChecks, 1);
    EXPECT_TRUE(pipeline->status().recorderLockTried);
    EXPECT_FALSE(pipeline->status().recorderLockHeld);
    const std::string error = "another process records into store.sqlite (Quillmere, `corvane-spike record`, or `prune "
                              "--vacuum` for a moment); trying again every 300 s";
    EXPECT_EQ(pipeline->status().lastError, error);
    EXPECT_EQ(pipeline->status().lastErrorAt, executor.now());
    // The retry at 300 s still finds the lock taken. The log is emptied after the release, so the
    // notice must come from the retry at 600 s.
    advance(300);
    other.unlock();
    lines.take();
    advance(300);
    EXPECT_TRUE(pipeline->status().recorderLockHeld);
    EXPECT_THAT(lines.take(), Contains("notice: recorder lock taken: recording"));
}

TEST_F(PipelineTest, TheRealReasonStaysWhereTheRecorderLockCanNotBeOpened)
{
    // A folder in the place of the lock file makes opening it fail, which is different from
    // finding it locked.
    platform::files::createFolders(file + ".recorder-lock");
    pipeline->start();
    advance(0);
    EXPECT_THAT(pipeline->status().lastError.value(), StartsWith("recorder lock: cannot open lock file "));
    // The usual guess about another process is only logged for debugging here, so it doesn't
    // replace the actual error in the status.
    EXPECT_THAT(lines.take(), Contains(StartsWith("debug: another process records into ")));
}

TEST_F(PipelineTest, ChecksAgainAtTheMomentWhenAWaitEnds)
{
    // Periodic checks come at 700, 1400 and 2100 s, so a run at 1800 s needs a check of its own.
    // The backup never ends in this test.
    checkInterval = 700; // the wait ends between two periodic checks
    pipeline = make();
    days = {8, 9};
    activity->isRunning = true;
    pipeline->start();
    advance(0);
    const Time deadline = executor.now() + 1800;
    EXPECT_EQ(pipeline->status().index.waitEndsBy, deadline);
    advance(1799);
    EXPECT_EQ(pipeline->status().index.runs, 0);
    advance(1);
    EXPECT_EQ(pipeline->status().index.runs, 1);
}

TEST_F(PipelineTest, AStepThatThrowsIsLoggedAndTheNextOneComes)
{
    pipeline->start();
    advance(0);
    // The backups appear after the first check, so the one at 300 s has something to index when
    // the event source throws.
    days = {8, 9};
    lines.take();
    source->whenAsked = [] { throw std::runtime_error("no more threads"); };
    advance(300);
    EXPECT_THAT(lines.take(), Contains(HasSubstr("no more threads")));
    source->whenAsked = nullptr;
    // Leaves time for several more checks. The list doesn't change any more, so they make one run
    // together.
    advance(900);
    EXPECT_EQ(pipeline->status().index.runs, 1);
}

TEST_F(PipelineTest, OneThatWasStoppedDoesNotStart)
{
    // A stop is final, even when it comes before the start.
    pipeline->stop(1);
    pipeline->start();
    advance(1000);
    EXPECT_EQ(listChecks, 0);
    EXPECT_THAT(lines.take(), IsEmpty());

    // The stop comes while the recorder is being started.
    pipeline = make();
    // The hook stops the pipeline from another thread and waits for it, so the interrupted step
    // continues only after stop has returned.
    source->whenAsked = [this] { std::thread([this] { pipeline->stop(1); }).join(); };
    pipeline->start();
    advance(0);
    // A start that was overtaken by a stop must leave neither the lock nor a recording behind.
    EXPECT_TRUE(isFree(file + ".recorder-lock"));
    EXPECT_FALSE(pipeline->status().recorder.recording);
}

} // namespace
} // namespace corvane
