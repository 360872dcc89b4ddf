/*
 * Lets a PendingCountMonitor count from sources that the tests can change or make fail. A test
 * alters `engine`, `listing` or `fails`, moves the clock by minutes, then compares the two
 * counters with what the monitor shows. Pending documents and copies at risk have separate
 * counters because they come due for different reasons.
 */
#include "Corvane/Shell/PendingCountMonitor.h"
#include "Tests/Corvane/Shell/ShellFixture.h"

#include <atomic>

using namespace corvane;

namespace {

class PendingCountMonitorTest : public ShellFixture {
protected:
    PendingCountMonitorTest()
    {
        engine.index.lastRun = executor.now();
        const auto pendingSummary = [this](const FolderOverrides&) {
            ++pendingCounts;
            if (fails)
                throw std::runtime_error("store unreadable");
            return PendingSummary{.pending = {.documents = 12}};
        };
        const auto lastCopyAtRisk = [this](const RiskQuery&) { return ++riskCounts, listing; };
        monitor.timeMachineReadable = true;
        monitor.start({
            .openSource =
                [=](auto) {
                    // Both closures are copied into the source: the originals end with the
                    // constructor, while the monitor may open a source later.
                    return PendingCountMonitor::Source{pendingSummary, lastCopyAtRisk};
                },
            .pipelineStatus = [this] { return engine; },
            .overrides = [] { return FolderOverrides(); },
            .now = executor.clock(),
        });
    }

    void passMinutes(int minutes)
    {
        // Steps of one minute, since a count's answer is taken in `waitUntil`, where the clock
        // stands still.
        for (int minute = 0; minute < minutes; ++minute) {
            executor.advance(60);
            ASSERT_TRUE(waitUntil([&] { return !monitor.isCounting(); }));
        }
    }

    PipelineStatus engine;
    RiskListing listing{.more = 2};
    std::atomic<bool> fails = false;
    std::atomic<int> pendingCounts = 0;
    std::atomic<int> riskCounts = 0;
    // Declared last, so it is destroyed before the counters and the listing that its callbacks
    // use.
    PendingCountMonitor monitor;
};

TEST_F(PendingCountMonitorTest, ConfirmsWhatIsUnchangedAndSpacesFurtherCounts)
{
    passMinutes(1);
    EXPECT_EQ(monitor.summary->value().pending.documents, 12);
    EXPECT_EQ(*monitor.riskCount, 2);

    passMinutes(1);
    const platform::Time confirmed = executor.now();
    EXPECT_EQ(*monitor.confirmedAt, confirmed);

    // The event is still uncounted after 3 minutes and counted after 5, without a new risk count.
    ++engine.recorder.events;
    passMinutes(3);
    EXPECT_EQ(pendingCounts, 1);
    EXPECT_EQ(*monitor.confirmedAt, confirmed);
    passMinutes(2);
    EXPECT_EQ(pendingCounts, 2);
    EXPECT_EQ(riskCounts, 1);

    listing.severalDestinations = true;
    passMinutes(60);
    EXPECT_EQ(pendingCounts, 2);
    EXPECT_EQ(riskCounts, 2);
    EXPECT_EQ(*monitor.riskCount, std::nullopt);
}

TEST_F(PendingCountMonitorTest, OverridesThatChangeDuringACountCauseOneMore)
{
    monitor.tick(executor.now());
    monitor.noteOverridesChanged();
    // Two changes during one count merge: 1 + 1 counts, not 3.
    monitor.noteOverridesChanged();
    ASSERT_TRUE(waitUntil([&] { return !monitor.isCounting(); }));
    EXPECT_EQ(pendingCounts, 2);
    EXPECT_EQ(riskCounts, 2);
}

TEST_F(PendingCountMonitorTest, AFailedCountClearsTheSummaryAndIsNotRepeatedAtOnce)
{
    passMinutes(1);
    fails = true;
    // The new index run makes a count due. It fails as the second one, and the rest of the ten
    // minutes brings no third.
    engine.index.lastRun = executor.now();
    passMinutes(10);
    EXPECT_EQ(*monitor.summary, std::nullopt);
    EXPECT_EQ(pendingCounts, 2);
    EXPECT_EQ(logged("pending count failed in 0.00 s: store unreadable"), 1);
}

TEST_F(PendingCountMonitorTest, LeavesCountingToAnOpenWindow)
{
    monitor.windowOpen = true;
    passMinutes(10);
    EXPECT_EQ(pendingCounts + riskCounts, 0);
}

} // namespace
