/*
 * Drives the sampling loop with a clock moved by hand, then checks the code that turns samples
 * into event ID ranges for backups. In the fixture, fakes stand for the event clock, backup
 * activity, sink and snapshots, while executor.advance() runs the steps that fall due, so
 * intervals come out as exact seconds. The loop's samples go to the sink; the store holds just
 * what a test puts there for pruning. The estimator and snapshot tests need no loop and work on
 * given values, an in-memory store or lambdas.
 */
#include "Platform/Threads/ManualExecutor.h"
#include "Sources/Backups/Disks/SnapshotListing.h"
#include "Sources/Index/BoundaryEstimator.h"
#include "Sources/Index/Sampling/BoundarySamplingLoop.h"
#include "Sources/Index/Sampling/TMLocalSnapshots.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Tests/Support/FakeSnapshots.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <stdexcept>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

constexpr Time start{1'700'000'000};

struct TestClock : EventClock {
    std::optional<std::string> store = "S";
    std::uint64_t currentEventID() const override { return 7; }
    std::optional<std::string> storeUUID() const override { return store; }
};

// onBackupEnd() drops its callback, so the loop learns of a backup's end from a later step that
// asks for the status.
struct TestActivity : BackupActivity {
    std::optional<TMStatus> status; // nothing: no backup runs
    bool isBackupRunning() override { return status.has_value(); }
    std::optional<Reading> last() const override { return Reading{status.value_or(TMStatus()), start}; }
    void onBackupEnd(std::function<void()>) override {}
};

struct TestSink : BoundarySampleSink {
    std::vector<BoundarySample> samples;
    std::string failure;
    void write(const BoundarySample& sample) override
    {
        if (!failure.empty())
            throw std::runtime_error(failure);
        samples.push_back(sample);
    }
};

class BoundarySamplingLoopTest : public testing::Test {
protected:
    std::shared_ptr<BoundarySamplingLoop> makeLoop()
    {
        return std::make_shared<BoundarySamplingLoop>(BoundarySampler{sink, clock, activity},
            std::make_shared<DispatchSamplingScheduler>(executor), executor.clock(), SamplePruning{store, snapshots},
            true, [this](const std::exception& error, bool isRepeat) { errors.emplace_back(error.what(), isRepeat); });
    }

    void backUp(const char* phase, const char* destinationID = "A")
    {
        activity->status = TMStatus();
        activity->status->backupPhase = phase;
        activity->status->destinationID = destinationID;
    }

    /// Seconds to the next sample after the clock has moved on by so many.
    double rhythmAfter(double seconds)
    {
        // The loop must have taken a step by now, as lastStep is dereferenced. The waiting moves
        // the clock too, and the result is 0 if no step comes within 100 seconds.
        executor.advance(seconds);
        const std::int64_t steps = loop->state().steps;
        const Time last = *loop->state().lastStep;
        for (int waited = 0; waited < 100 && loop->state().steps == steps; ++waited)
            executor.advance(1);
        return *loop->state().lastStep - last;
    }

    platform::ManualExecutor executor{start};
    std::shared_ptr<TestSink> sink = std::make_shared<TestSink>();
    std::shared_ptr<TestClock> clock = std::make_shared<TestClock>();
    std::shared_ptr<TestActivity> activity = std::make_shared<TestActivity>();
    std::shared_ptr<FakeSnapshots> snapshots = std::make_shared<FakeSnapshots>();
    std::shared_ptr<ChangeIndexStore> store = ChangeIndexStore::inMemory();
    std::vector<std::pair<std::string, bool>> errors;
    // Members are initialised in this order and makeLoop() uses the ones above, so loop has to
    // stay last; it is also destroyed first.
    std::shared_ptr<BoundarySamplingLoop> loop = makeLoop();
};

TEST_F(BoundarySamplingLoopTest, FollowsTheRhythmOfBackups)
{
    loop->start();
    loop->start();
    EXPECT_EQ(rhythmAfter(0), 60);
    EXPECT_EQ(sink->samples.at(0), (BoundarySample{start, 7, "S", false}));

    backUp("Starting");
    executor.advance(60);
    // The backup was set just after the step at start + 60, so the loop first sees it at start +
    // 120.
    EXPECT_EQ(loop->state().runningSince, start + 120);
    EXPECT_EQ(rhythmAfter(0), 1);
    EXPECT_EQ(rhythmAfter(300), 1) << "its snapshot is not taken yet";
    backUp("Copying");
    // Copying has to last a while before the interval grows: it is still 1 second after 10
    // seconds, and 10 after another 15.
    EXPECT_EQ(rhythmAfter(10), 1);
    EXPECT_EQ(rhythmAfter(15), 10);
    EXPECT_TRUE(sink->samples.back().backupRunning);

    backUp("MountingBackupVol");
    EXPECT_EQ(rhythmAfter(20), 1) << "another backup has begun";
    backUp("Copying");
    EXPECT_EQ(rhythmAfter(300), 10);
    backUp("Copying", "B");
    EXPECT_EQ(rhythmAfter(20), 1) << "to another disk";
    EXPECT_EQ(loop->state().destinationID, "B");

    activity->status = std::nullopt;
    executor.advance(1);
    EXPECT_EQ(loop->state().runningSince, std::nullopt);
    EXPECT_EQ(loop->state().destinationID, std::nullopt);
    EXPECT_EQ(rhythmAfter(0), 60);

    loop->stop();
    const std::size_t written = sink->samples.size();
    // A stopped loop can't be started again: ten more minutes add no sample.
    loop->start();
    executor.advance(600);
    EXPECT_EQ(sink->samples.size(), written);
    EXPECT_EQ(loop->state().samplesWritten, written);
    EXPECT_THAT(errors, IsEmpty());
}

TEST_F(BoundarySamplingLoopTest, IsNotNeededForSingleSamples)
{
    const BoundarySampler sampler{sink, clock, activity};
    EXPECT_THAT(sampler.sampleAndInterval(executor.clock()), Pair(false, 60));
    backUp("Copying");
    EXPECT_THAT(sampler.sampleAndInterval(executor.clock()), Pair(true, 1));
    EXPECT_EQ(sink->samples.size(), 2u);
}

TEST_F(BoundarySamplingLoopTest, GoesOnAfterFailures)
{
    sink->failure = "full";
    loop->start();
    executor.advance(60);
    EXPECT_EQ(loop->state().consecutiveErrors, 2);
    EXPECT_EQ(loop->state().lastError, "full");
    EXPECT_EQ(loop->state().lastPrune, std::nullopt);
    sink->failure.clear();
    executor.advance(60);
    EXPECT_EQ(loop->state().consecutiveErrors, 0);
    sink->failure = "full";
    executor.advance(60);
    // The second failure repeats the first, while the third one counts as new because the write at
    // 120 seconds succeeded in between.
    EXPECT_THAT(errors, ElementsAre(Pair("full", false), Pair("full", true), Pair("full", false)));

    sink->failure.clear();
    clock->store = std::nullopt;
    executor.advance(60);
    EXPECT_TRUE(loop->state().noStoreUUID);
    EXPECT_EQ(loop->state().samplesWritten, 1);
    EXPECT_EQ(loop->state().steps, 5);

    std::weak_ptr<BoundarySamplingLoop> gone = loop;
    loop.reset();
    EXPECT_TRUE(gone.expired()) << "scheduled work keeps nothing alive";
    executor.advance(600);
}

TEST_F(BoundarySamplingLoopTest, PrunesOnceADayAllButTheSurroundingsOfSnapshots)
{
    const Time old = start - 4 * 86400;
    // The span kept around a snapshot runs from 120 seconds before to 125 after it; two samples
    // lie on its edges, two just outside.
    for (const double distance : {-121.0, -120.0, 125.0, 126.0})
        store->write({old + distance, 1, "S", false});
    store->write({start - 86400, 1, "S", false});
    snapshots->fails = true;
    loop->start();
    // The hour holds 61 steps, yet the failed listing is reported once and removes no sample.
    executor.advance(3600);
    EXPECT_THAT(errors, ElementsAre(Pair("no snapshots", false)));
    EXPECT_EQ(store->sampleCount(), 5);

    snapshots->fails = false;
    snapshots->known = {{"old", old}};
    backUp("Copying");
    executor.advance(86400);
    EXPECT_EQ(loop->state().lastPrune, start) << "not while a backup runs";
    activity->status = std::nullopt;
    executor.advance(60);
    // The samples at -121 and 126 seconds go. The one from a day before start has no snapshot near
    // it but stays, being little more than two days old by now.
    EXPECT_EQ(loop->state().samplesPruned, 2);
    EXPECT_EQ(loop->state().lastPruneError, std::nullopt);
    EXPECT_EQ(store->samples(old - 120, old + 125).size(), 2);
    EXPECT_EQ(store->sampleCount(), 3);
}

TEST(BoundaryEstimator, TakesTheNearestSamplesOfTheEventStore)
{
    const auto bounds = [](std::vector<std::pair<double, std::uint64_t>> samples) {
        // Two samples of another event store lie close to the date and must be passed over, or
        // event ID 1 would get into the ranges.
        std::vector<BoundarySample> taken{{start - 1, 1, "other", false}, {start + 5, 1, "other", false}};
        for (const auto& [distance, eventID] : samples)
            taken.push_back({start + distance, eventID, "S", true});
        return BoundaryEstimator::bounds(start, taken, "S");
    };
    // The lower bound comes from the latest sample before the date, at -30 seconds. The upper one
    // needs a distance of at least 5 seconds, so 3 is passed over and 5 gives event ID 30.
    EXPECT_EQ(bounds({{-100, 10}, {-30, 20}, {3, 25}, {5, 30}, {6, 40}}), (ClosedEventRange{20, 30}));
    // Both limits are inclusive: 120 seconds before and 125 after still count, but one second more
    // on either side gives no range.
    EXPECT_EQ(bounds({{-120, 20}, {125, 20}}), (ClosedEventRange{20, 20}));
    EXPECT_EQ(bounds({{-121, 20}, {5, 30}}), std::nullopt);
    EXPECT_EQ(bounds({{0, 20}, {126, 30}}), std::nullopt);
    EXPECT_EQ(bounds({{0, 20}, {3, 30}}), std::nullopt);
    EXPECT_EQ(bounds({{0, 20}, {5, 19}}), std::nullopt) << "event IDs never fall";
}

TEST(BoundaryEstimator, FindsWhenTheSnapshotWasTaken)
{
    using platform::durations::minute;
    const std::vector<Time> dates{start, start + 30 * minute};
    const auto candidates = [&](double backup, std::optional<double> previous) {
        return BoundaryEstimator::candidateDates(
            start + backup, previous ? std::optional(start + *previous) : std::nullopt, dates);
    };
    // A candidate is later than the previous backup and doesn't follow the backup itself: at 20
    // minutes the date at 30 drops out, and a previous backup at 0 rules out the date at 0.
    EXPECT_THAT(candidates(40 * minute, -60 * minute), ElementsAre(start, start + 30 * minute));
    EXPECT_THAT(candidates(20 * minute, -60 * minute), ElementsAre(start));
    EXPECT_THAT(candidates(20 * minute, 0), IsEmpty());
    // With a known previous backup, a date 720 minutes back still counts and one 721 back is too
    // old. With none known, the date 720 minutes back is left out and the one 690 back stays.
    EXPECT_THAT(candidates(720 * minute, -60 * minute), ElementsAre(start, start + 30 * minute));
    EXPECT_THAT(candidates(720 * minute, std::nullopt), ElementsAre(start + 30 * minute));
    EXPECT_THAT(candidates(721 * minute, -60 * minute), ElementsAre(start + 30 * minute));
}

TEST(BoundaryEstimator, CompletesOnlyWhatIsMissing)
{
    const std::unique_ptr<ChangeIndexStore> store = ChangeIndexStore::inMemory();
    for (const double distance : {-10.0, 10.0})
        store->write({start + distance, static_cast<std::uint64_t>(100 + distance), "S", true});
    BackupPoint missing;
    missing.date = start + 60;
    BackupPoint known = missing;
    known.lastEventID = 5;
    BackupPoint undated;
    BackupPoint dated = missing;
    // The nearest sample is 290 seconds before this snapshot date, too far for a range, so the
    // point comes back as it was.
    dated.snapshotDate = start + 300;
    const std::vector<BackupPoint> points{known, undated, missing, dated};

    const std::vector<BackupPoint> placed = BoundaryEstimator::estimate(points, *store, {start}, "S");
    BackupPoint expected = missing;
    // The samples 10 seconds either side of the snapshot carry event IDs 90 and 110, and the upper
    // one becomes lastEventID.
    expected.lastEventID = 110;
    expected.boundaryEstimate = ClosedEventRange{90, 110};
    expected.fsEventStoreUUID = "S";
    expected.snapshotDate = start;
    EXPECT_THAT(placed, ElementsAre(known, undated, expected, dated));
    EXPECT_EQ(BoundaryEstimator::estimate(points, *store, {start}, std::nullopt), points);
}

TEST(TMLocalSnapshots, AskTheToolWhereTheVolumeListsNone)
{
    const std::vector<LocalSnapshot> listed{{"b", start + 1}, {"a", start}};
    const auto none = [](bool) -> std::vector<Time> { throw std::runtime_error("not asked"); };
    EXPECT_THAT(TMLocalSnapshots(
                    true, [&] { return listed; }, none)
                    .dates(),
        ElementsAre(start + 1, start));

    const auto dates = [](bool strict) {
        EXPECT_TRUE(strict);
        return std::vector<Time>{start};
    };
    const std::vector<LocalSnapshot> named{LocalSnapshot::forDate(start, platform::Calendar::current())};
    EXPECT_EQ(TMLocalSnapshots(
                  true, [] { return std::vector<LocalSnapshot>(); }, dates)
                  .snapshots(),
        named);
    // A listing that fails is treated like an empty one: the tool's dates are turned into
    // snapshots. If the tool fails as well, the caller gets the exception.
    const auto fail = []() -> std::vector<LocalSnapshot> { throw SnapshotListing::Failed(EPERM); };
    EXPECT_EQ(TMLocalSnapshots(true, fail, dates).snapshots(), named);
    EXPECT_THROW(TMLocalSnapshots(true, fail, none).snapshots(), std::runtime_error);
}

} // namespace
