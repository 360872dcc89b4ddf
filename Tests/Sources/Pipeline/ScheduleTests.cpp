/*
 * Checks two decisions that depend on nothing but their arguments: whether changes, or copies at
 * risk, should be counted now, and from which backup's event the recording catches up after a
 * launch. Times are made up and sit just at or beside a limit, so that a shifted comparison shows.
 * For the pending count, a table of cases each changes one quiet starting situation.
 */
#include "Sources/Pipeline/PendingCountSchedule.h"
#include "Sources/Pipeline/RecordingStart.h"
#include "Tests/Sources/Indexer/FakeMac.h"

#include <gtest/gtest.h>

#include <functional>

namespace corvane {
namespace {

using platform::Time;
using Reason = PendingCountSchedule::Reason;

// MARK: When changes are counted

struct CountCase {
    const char* name;
    // Called on a situation in which nothing is new since the last count, so a case states just
    // what differs.
    std::function<void(PipelineStatus&, PendingCountSchedule::Context&)> change;
    // The reason not to count; empty means that the count is due.
    std::optional<Reason> expected;
};

TEST(PendingCountScheduleTest, CountsWhenSomethingHasChangedAndNobodyIsBusy)
{
    const Time now{1'000'000};
    using Status = PipelineStatus;
    using Context = PendingCountSchedule::Context;
    const std::vector<CountCase> cases{{"nothing is new", [](Status&, Context&) {}, Reason::unchanged},
        {"even if incomplete", [](Status&, Context& context) { context.shownMayBeIncomplete = true; },
            Reason::unchanged},
        {"no Time Machine", [](Status&, Context& context) { context.timeMachineReadable = false; },
            Reason::timeMachineUnreadable},
        {"a backup runs",
            [now](Status& status, Context&) {
                // A running backup is believed while its status is at most 150 seconds old. At
                // 151, in the next case, it no longer blocks, and the decision falls through to
                // unchanged.
                status.backup = TMStatus{.running = true};
                status.backupReadAt = now - 150;
            },
            Reason::backupRunning},
        {"or did long ago",
            [now](Status& status, Context&) {
                status.backup = TMStatus{.running = true};
                status.backupReadAt = now - 151;
            },
            Reason::unchanged},
        {"the window counts itself", [](Status&, Context& context) { context.windowOpen = true; }, Reason::windowOpen},
        {"indexing", [](Status& status, Context&) { status.index.running = IndexRunProgress(); }, Reason::indexBusy},
        {"filling", [](Status& status, Context&) { status.recorder.fill = FillProgress(); }, Reason::indexBusy},
        {"just launched",
            [now](Status& status, Context&) {
                // Without any index run the count waits for the first 900 seconds after the start:
                // 899 still hold it back, 900 don't.
                status.index.lastRun.reset();
                status.startedAt = now - 899;
            },
            Reason::launchNotIndexed},
        {"launched a while ago",
            [now](Status& status, Context&) {
                status.index.lastRun.reset();
                status.startedAt = now - 900;
            },
            std::nullopt},
        {"other overrides", [](Status&, Context& context) { context.overridesChanged = true; }, std::nullopt},
        {"a new backup", [now](Status& status, Context&) { status.index.latestBackup = now; }, std::nullopt},
        {"a gap was filled",
            [now](Status& status, Context& context) {
                status.recorder.lastGapFillAt = now;
                context.shownMayBeIncomplete = true;
            },
            std::nullopt},
        {"events, too soon", [](Status& status, Context&) { status.recorder.events = 5; }, Reason::notDue},
        {"events, in time",
            [now](Status& status, Context& context) {
                // With a last cost of 2, new events are too soon 250 seconds after the last count,
                // as in the case above, and in time after 300.
                status.recorder.events = 5;
                context.lastCount = now - 300;
            },
            std::nullopt},
        {"events, and the clock was set back",
            [now](Status& status, Context& context) {
                // The last count seems to lie two hours ahead. Waiting for its age to grow would
                // block counting until the clock has caught up, so it is due at once.
                status.recorder.events = 5;
                context.lastCount = now + 7200;
            },
            std::nullopt},
        {"events, but counting takes long",
            [now](Status& status, Context& context) {
                // A dearer count stretches the wait: at a cost of 4 even 399 seconds are too few,
                // where 300 were enough at a cost of 2.
                status.recorder.events = 5;
                context.lastCount = now - 399;
                context.lastCost = 4;
            },
            Reason::notDue}};
    for (const CountCase& each : cases) {
        PipelineStatus status;
        status.index.lastRun = now - 5000;
        // The key is taken before the case changes the status; taken afterwards, it would already
        // contain the news and nothing would look changed.
        Context context{.lastKey = PendingCountSchedule::Key::of(status), .lastCount = now - 250, .lastCost = 2};
        each.change(status, context);
        EXPECT_EQ(PendingCountSchedule::decide(status, context, now), each.expected) << each.name;
    }
    EXPECT_EQ(PendingCountSchedule::decide(std::nullopt, {}, now), Reason::noPipeline);
}

TEST(PendingCountScheduleTest, CountsCopiesAtRiskHourlyAndAfterEachIndexRun)
{
    const Time now{1'000'000};
    // Counted 3599 seconds ago, one short of the hour, so the checks at now need another cause to
    // be due, and now + 1 needs none.
    const PendingCountSchedule::RiskCount last{.at = now - 3599, .indexRun = std::nullopt};
    EXPECT_TRUE(PendingCountSchedule::riskCountDue(std::nullopt, std::nullopt, false, now));
    EXPECT_FALSE(PendingCountSchedule::riskCountDue(last, std::nullopt, false, now));
    EXPECT_TRUE(PendingCountSchedule::riskCountDue(last, std::nullopt, false, now + 1));
    EXPECT_TRUE(PendingCountSchedule::riskCountDue(last, std::nullopt, false, now - 7200)) << "the clock was set back";
    // An index run that the last count didn't know of makes it due within the hour.
    EXPECT_TRUE(PendingCountSchedule::riskCountDue(last, now, false, now));
    EXPECT_TRUE(PendingCountSchedule::riskCountDue(last, std::nullopt, true, now));
}

// MARK: Where the launch catches up from

TEST(RecordingStartTest, ReachesBackToTheOldestBackupThatIsStillIndexed)
{
    constexpr std::int64_t day = 86'400;
    constexpr double horizon = 3 * day;
    const Time now{100.0 * day};
    // Gives the event ID to start from, with 0 for no starting point.
    const auto start = [&](const std::vector<BackupPoint>& listed, const std::vector<BackupPoint>& stored = {}) {
        const auto point = RecordingStart::decide(listed, stored, "A", now, horizon);
        return point ? point->id : 0;
    };
    // The horizon of three days reaches back from day 100 to day 97. The backup of day 96 is
    // needed as the older end of the interval that ends there; the one of day 95 isn't.
    const std::vector<BackupPoint> week{testBackup(99 * day, 990), testBackup(98 * day, 980), testBackup(97 * day, 970),
        testBackup(96 * day, 960), testBackup(95 * day, 950)};
    EXPECT_EQ(start(week), 960U) << "the interval from the 96th to the 97th day ends within the horizon";
    EXPECT_EQ(start({testBackup(50 * day, 500), testBackup(60 * day, 600)}), 600U) << "the newest at least";
    EXPECT_EQ(start({testBackup(99 * day, 990, "B")}), 0U) << "another event store";
    EXPECT_EQ(start({}), 0U);
    EXPECT_FALSE(RecordingStart::decide(week, {}, std::nullopt, now, horizon));

    BackupPoint estimated = testBackup(99 * day, 1100);
    // The true boundary may lie as low as 1000. Starting at the backup's own ID, 1100, could skip
    // events that belong after it, so the lower end is used.
    estimated.boundaryEstimate = ClosedEventRange{1000, 1200};
    EXPECT_EQ(start({estimated}), 1000U);
    EXPECT_EQ(start({testBackup(99 * day, std::nullopt)}, {estimated}), 1000U) << "the index knows it better";
}

} // namespace
} // namespace corvane
