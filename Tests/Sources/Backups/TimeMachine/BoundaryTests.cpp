/*
 * Runs the sampling loop beside two practice backups and checks its estimates against the event
 * positions that the backups recorded themselves. The sampler is given the event clock and the
 * status monitor and shares one store with the estimator, which afterwards reads it together with
 * the snapshot dates. Time passes just where the test advances the executor, also from inside a
 * running backup. The loop must be started before backUp, which reads the time of its last step.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Sources/Index/BoundaryEstimator.h"
#include "Sources/Index/PreferencesBackupCatalog.h"
#include "Sources/Index/Sampling/BackupStatusMonitor.h"
#include "Sources/Index/Sampling/BoundarySamplingLoop.h"
#include "Sources/Index/Sampling/LiveEventClock.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>

#include <ctime>

using namespace corvane;
using platform::Time;
namespace phase = platform::timemachine::phase;

namespace {

/// The event position is sampled while the user works and Time Machine backs up, all on a clock that the test moves on.
class SampledBackups : public testing::Test {
protected:
    SampledBackups()
    {
        machine.addDisk("Home");
        machine.addDisk("Travel");
    }

    // Changes a known file and creates a new one, the counter keeping the names apart, so that the
    // event stream moves on between samples.
    void work()
    {
        machine.write("Documents/diary.txt", platform::concat("Written at ", executor.now().seconds));
        machine.write(platform::concat("Documents/", ++writtenFiles, ".txt"), "new");
    }

    /// Begins shortly before the loop looks again.
    void backUp(const std::string& disk)
    {
        // Starts 55 s after the loop's last step. With a step at 600 the backup begins at 655, and
        // the next step at 660 is the first to notice it, hence runningSince at begun + 5.
        executor.advance(*loop->state().lastStep + 55 - executor.now());
        const Time begun = executor.now();
        std::string last;
        const auto follow = [&](const std::string& current, const auto&) {
            // The callback may report the same phase many times over; just the first report of a
            // phase moves the clock or does work.
            if (std::exchange(last, current) == current)
                return;
            if (current == phase::preparing) {
                // Passing begun + 5 on the way lets the loop see the backup running before there
                // is a snapshot.
                executor.advance(begun + 15 - executor.now()); // now the snapshot is taken
            } else if (BoundarySampler::isAfterSnapshot(current)) {
                // These changes come after the snapshot and so don't belong to the backup. The
                // five seconds let the loop look again; it dates the end of the snapshot to begun
                // + 16, one second after the clock was stopped for it, and later phases must leave
                // that time as it is.
                work();
                executor.advance(5);
                EXPECT_EQ(loop->state().destinationID, machine.destination(disk).id);
                EXPECT_EQ(loop->state().runningSince, begun + 5);
                EXPECT_EQ(loop->state().afterSnapshotSince, begun + 16);
            }
        };
        // The clock is advanced from within this call, through follow, which is how the loop gets
        // to sample in the middle of a backup.
        const PracticeBackup backup = machine.backUp({.at = begun + 60, .to = disk, .onStep = follow});
        executor.advance(backup.date - executor.now());
    }

    PracticeMachine machine{{.recordsEvents = true}};
    int writtenFiles = 0;
    // Starts 80,000 s, some 22 hours, ago. The test moves on by less than half an hour, so its
    // dates stay in the past.
    platform::ManualExecutor executor{{static_cast<double>(Time::now().floorSeconds() - 80'000)}};
    std::shared_ptr<ChangeIndexStore> store = ChangeIndexStore::inMemory();
    std::shared_ptr<LiveEventClock> clock = std::make_shared<LiveEventClock>(platform::machine::dataVolume);
    std::shared_ptr<BackupStatusMonitor> monitor =
        std::make_shared<BackupStatusMonitor>([] { return TMUtil::status(10); }, executor.clock());
    std::shared_ptr<TMLocalSnapshots> snapshots = std::make_shared<TMLocalSnapshots>(true);
    // Built last, since it is handed the members above, and so destroyed first. An error inside
    // the loop fails the test through the handler.
    std::shared_ptr<BoundarySamplingLoop> loop =
        std::make_shared<BoundarySamplingLoop>(BoundarySampler{store, clock, monitor},
            std::make_shared<DispatchSamplingScheduler>(executor), executor.clock(), SamplePruning{store, snapshots},
            true, [](const std::exception& error, bool) { ADD_FAILURE() << error.what(); });
};

TEST_F(SampledBackups, LieWhereTheirOwnRecordsSay)
{
    int ended = 0;
    monitor->onBackupEnd([&] { ++ended; });
    loop->start();
    for (const char* disk : {"Home", "Travel"}) {
        executor.advance(600);
        work();
        backUp(disk);
    }
    // Another minute gives the loop the chance to see that the second backup is over; the count of
    // ends and the state below depend on it.
    executor.advance(60);
    EXPECT_EQ(ended, 2);
    EXPECT_FALSE(loop->state().backupRunning);
    EXPECT_TRUE(loop->state().lastPrune);
    loop->stop();

    const std::vector<BackupPoint> points = PreferencesBackupCatalog({}).list();
    ASSERT_EQ(points.size(), 2);
    // Without their recorded positions and snapshot dates, the points can be placed by the samples
    // and snapshots alone. The untouched originals serve as the answer to compare with.
    std::vector<BackupPoint> bare = points;
    for (BackupPoint& point : bare) {
        point.lastEventID = std::nullopt;
        point.fsEventStoreUUID = std::nullopt;
        point.snapshotDate = std::nullopt;
    }
    // The samples were taken before the zone changed, and the estimates must come out the same in
    // both zones.
    for (const char* zone : {"Europe/Berlin", "America/New_York"}) {
        SCOPED_TRACE(zone);
        const TestVariable timeZone("TZ", zone);
        ::tzset();
        const std::vector<BackupPoint> placed =
            BoundaryEstimator::estimate(bare, *store, snapshots->dates(), clock->storeUUID());
        for (std::size_t index = 0; index < points.size(); ++index) {
            ASSERT_TRUE(placed[index].boundaryEstimate);
            EXPECT_TRUE(placed[index].boundaryEstimate->contains(*points[index].lastEventID));
            EXPECT_EQ(placed[index].snapshotDate, points[index].snapshotDate);
            EXPECT_EQ(placed[index].fsEventStoreUUID, points[index].fsEventStoreUUID);
            if (index > 0) {
                // The two ranges must not run into each other: the second starts beyond the
                // position estimated for the first.
                EXPECT_GT(placed[index].boundaryEstimate->lower, *placed[index - 1].lastEventID);
            }
        }
    }
    ::tzset();
}

} // namespace
