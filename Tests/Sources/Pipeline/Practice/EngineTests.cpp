/*
 * Runs the live pipeline on a practice machine, with real threads and queues, and compares what
 * the index says about a backup with the files written before it. Tests write files and make
 * backups, launch() starts the engine, and the wait helpers poll its status, since the work goes
 * on in the background. Only the delays of the queues are shortened; the times of backups come
 * from the real clock.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/Index/Sampling/BackupStatusMonitor.h"
#include "Sources/Pipeline/LivePipeline.h"
#include "Sources/Scan/BackupScanStore.h"
#include "Tests/Support/LogLines.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

namespace corvane {
namespace {

using platform::Time;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::Optional;

/// A queue on which minutes pass like seconds.
class FastQueue : public platform::Executor {
public:
    explicit FastQueue(const std::string& label) : queue_(label) {}
    void post(platform::Action action) override { queue_.post(std::move(action)); }
    void postAfter(double seconds, platform::Action action, double) override
    {
        // Ten minutes become one second, and a check every five minutes comes twice a second.
        queue_.postAfter(seconds / 600, std::move(action));
    }
    Poster poster() override { return queue_.poster(); }

private:
    platform::SerialQueue queue_;
};

struct EngineTest : testing::Test {
    // Stays the first member: it is set up before the default store location is asked for, and it
    // goes after everything that uses it.
    PracticeMachine machine{{.recordsEvents = true}};
    const std::string storeURL = StoreLocation::defaultStore();
    LogLines lines;
    FastQueue background{"backfill"}; // first: the others' last steps may still use it
    FastQueue control{"recorder"};
    FastQueue work{"index"};
    // Declared below the queues, so the fixture lets go of the pipeline before they are destroyed.
    std::shared_ptr<Pipeline> pipeline;

    void launch()
    {
        pipeline = makeLivePipeline({.storeURL = storeURL,
            .paths = {machine.home()},
            .controlQueue = control,
            .workQueue = work,
            .backgroundQueue = background,
            .activity = std::make_shared<BackupStatusMonitor>([] { return TMUtil::status(); }, Time::now),
            .log = lines.log()});
        pipeline->start();
    }
    // Also runs when an assertion has ended the test early. After a test that stopped the pipeline
    // itself, this is a second stop.
    ~EngineTest() override
    {
        if (pipeline)
            pipeline->stop(10);
    }

    bool waitFor(const std::function<bool(const PipelineStatus&)>& isReached) const
    {
        // 1200 tries with pauses of 50 ms: it gives up after a minute or a little more.
        for (int tries = 0; tries < 1200; ++tries) {
            if (isReached(pipeline->status()))
                return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return false;
    }
    bool waitForIndexOf(const PracticeBackup& backup) const
    {
        return waitFor([&backup](const PipelineStatus& status) {
            // Keys are whole seconds, so the fraction of the backup's date has to go before they
            // are compared.
            return status.index.lastIndexedBackup && status.index.lastIndexedBackup->floorSeconds() == backup.key();
        });
    }
    std::vector<std::string> changes(const PracticeBackup& backup) const
    {
        const auto set = pipeline->indexStore()->changeSetByNewerKey(machine.home(), backup.key());
        // Without a complete set, the reason takes the place of the paths and shows up in the
        // failure message. It also satisfies a Not(Contains(...)), so such an expectation needs a
        // positive one beside it.
        if (!set || set->status != ChangeSetRecord::Status::complete)
            return {set ? set->note.value_or("no note") : "no set"};
        std::vector<std::string> paths;
        for (const ChangeEntry& entry : pipeline->indexStore()->checkedEntries(*set->id))
            paths.push_back(entry.path.substr(machine.home().size() + 1));
        return paths;
    }
};

TEST_F(EngineTest, IndexesWhatHappenedBeforeItsLaunchAndAfterIt)
{
    const Time now = Time::now();
    machine.addDisk("Backups");
    machine.write("Documents/old.txt", "one");
    // Lies two hours back and the next one an hour, so the first pair is complete before the
    // engine is launched and has to come from events recorded earlier.
    machine.backUp({.at = now - 7200});
    machine.write("Documents/before.txt", "two");
    const PracticeBackup second = machine.backUp({.at = now - 3600});

    launch();
    ASSERT_TRUE(waitForIndexOf(second)) << testing::PrintToString(lines.take());
    EXPECT_THAT(changes(second), Contains("Documents/before.txt"));
    EXPECT_THAT(changes(second), Not(Contains("Documents/old.txt")));

    // Written while the engine is running, so this change belongs to the third backup alone.
    machine.write("Documents/after.txt", "three");
    const PracticeBackup third = machine.backUp({.at = now});
    ASSERT_TRUE(waitForIndexOf(third)) << testing::PrintToString(lines.take());
    EXPECT_THAT(changes(third), Contains("Documents/after.txt"));
    EXPECT_THAT(changes(third), Not(Contains("Documents/before.txt")));

    // The check comes some time after the indexing. It has to be there before the optional is
    // dereferenced below.
    ASSERT_TRUE(waitFor([this](const PipelineStatus&) { return pipeline->lastInvariantCheck().has_value(); }));
    EXPECT_TRUE(pipeline->lastInvariantCheck()->report.isClean())
        << testing::PrintToString(pipeline->lastInvariantCheck()->report.details);
    ASSERT_TRUE(waitFor([](const PipelineStatus& status) { return status.retention.lastRun.has_value(); }));
    const PipelineStatus status = pipeline->status();
    EXPECT_EQ(status.lastError, std::nullopt);
    EXPECT_TRUE(status.backupScan);
    EXPECT_EQ(status.index.fullDiskAccess, true);

    // Stopped here and not only in the destructor, because the lock has to be free for the next
    // line.
    pipeline->stop(10);
    EXPECT_TRUE(FileLock(StoreLocation::recorderLockURL(storeURL)).lock());
}

TEST_F(EngineTest, ADamagedScanFileIsKeptAndTold)
{
    const std::string scans = BackupScanStore::storeURL(storeURL);
    // The file must have content: SQLite takes an empty file for a new database.
    const std::string damaged(5000, 'x');
    // Nothing has been launched yet, so the folder may not exist.
    platform::files::createFolders(platform::paths::parent(scans));
    platform::files::writeQuickly(scans, damaged);
    launch();
    // Read without waiting: the problem is known as soon as launch() returns.
    EXPECT_THAT(pipeline->status().backupScanProblem, Optional(HasSubstr("not a database")));
    // The damaged file must keep its bytes, neither replaced by a new database nor emptied.
    EXPECT_EQ(platform::files::read(scans), damaged);
}

} // namespace
} // namespace corvane
