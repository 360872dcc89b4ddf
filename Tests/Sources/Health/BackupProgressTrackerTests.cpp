/*
 * Feeds a tracker made-up statuses at made-up times and checks when it reports a stall. The
 * fixture holds a status, a clock and the tracker; a test changes the status, lets the clock run
 * through standStill and compares the answer. The tracker keeps its state between calls, so the
 * steps of a test build on one another.
 */
#include "Sources/Health/BackupProgressTracker.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;

namespace {

constexpr Time start{1'700'000'000};

class BackupProgressTrackerTest : public testing::Test {
protected:
    BackupProgressTrackerTest() { status.running = true; }

    /// One status a minute without any progress.
    std::optional<BackupStall> standStill(double seconds)
    {
        // The status is observed at the end of each minute, so the last observation and the
        // question to the tracker share one time.
        for (const Time end = now + seconds; now < end; now = now + 60)
            tracker.observe(status, now + 60);
        return tracker.stall(now);
    }

    TMStatus status;
    Time now = start;
    BackupProgressTracker tracker;
};

TEST_F(BackupProgressTrackerTest, EveryPhaseHasItsPatience)
{
    status.backupPhase = "Copying";
    status.destinationID = "A";
    tracker.observe(status, start);
    EXPECT_EQ(standStill(7140), std::nullopt);
    EXPECT_EQ(standStill(60), (BackupStall{start, "Copying", "A", 7200.0}));

    status.backupPhase = "copying";
    // A new phase is counted from its first observation, a minute from now, so the next 21600
    // seconds make just 21540 of it.
    const Time changed = now + 60;
    EXPECT_EQ(standStill(21600), std::nullopt);
    EXPECT_EQ(standStill(60), (BackupStall{changed, "copying", "A", 21600.0}));

    for (const bool isRunning : {false, true}) {
        status.running = isRunning;
        EXPECT_EQ(standStill(60), std::nullopt);
    }
}

TEST_F(BackupProgressTrackerTest, AnyProgressCounts)
{
    status.backupPhase = "Copying";
    status.percent = 0.1;
    status.bytes = status.files = 5;
    const std::vector<std::function<void()>> changes{[&] { status.percent = 0.2; }, [&] { status.bytes = 6; },
        [&] { status.files = std::nullopt; }, [&] { status.destinationID = "B"; }};
    for (const auto& change : changes) {
        EXPECT_TRUE(standStill(7260));
        change();
        EXPECT_FALSE(standStill(60));
    }
    EXPECT_TRUE(standStill(7260));
    status.fractionOfProgressBar = 0.5; // the bar moves by itself
    status.dateOfStateChange = now;
    EXPECT_TRUE(standStill(60));
}

TEST_F(BackupProgressTrackerTest, OnlyTimeThatWasWatchedCounts)
{
    status.backupPhase = "Copying";
    tracker.observe(status, start);
    for (int gap = 1; gap < 12; ++gap)
        tracker.observe(status, start + 600 * gap);
    // The gaps so far add up to 6600 seconds. This one of 601 is not counted and the time that
    // goes back is ignored, so 600 more make 7200, though the clock has moved on by 7801.
    tracker.observe(status, start + 600 * 11 + 601);
    tracker.observe(status, start + 100);
    const Time last = start + 600 * 11 + 601;
    EXPECT_EQ(tracker.stall(last), std::nullopt);
    tracker.observe(status, last + 600);
    EXPECT_EQ(tracker.stall(last + 600), (BackupStall{start, "Copying", std::nullopt, 7200.0}));
    EXPECT_TRUE(tracker.stall(last + 1200));
    EXPECT_FALSE(tracker.stall(last + 1201)) << "nobody has looked since";
}

} // namespace
