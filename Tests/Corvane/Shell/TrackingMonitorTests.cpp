/*
 * Measures how often a TrackingMonitor reads, by counting calls of the callbacks it is given. What
 * is visible sets the pace: the detail and the glance speed it up, a hidden window or a stop ends
 * the timed reads. A real store file serves for a read that outlasts the stop, and a rendered
 * section for the way from a button to its owner.
 */
#include "Corvane/Shell/TrackingMonitor.h"
#include "Corvane/Shell/TrackingSection.h"
#include "CorvaneAppModel/GlanceScanMemory.h"
#include "Platform/Interface/Shown.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Tests/Corvane/Shell/ShellFixture.h"
#include "Tests/Support/TestFolder.h"

using namespace corvane;
using Kind = TrackingStatus::Action::Kind;

namespace {

using TrackingMonitorTest = ShellFixture;

TEST_F(TrackingMonitorTest, ReadsAsOftenAsWhatIsOnScreenNeeds)
{
    int reads = 0;
    TrackingStore facts;
    // One leftover means one call of `volumeMounted` for a read, so `reads` counts whole reads.
    facts.leftovers = {{"A", "volume", executor.now(), std::nullopt, {"2024-03-05-141502.previous"}}};
    TrackingMonitor monitor({.fixedStore = facts, .volumeMounted = [&](const std::string&) { return ++reads, true; }});
    const auto readsWithin = [&](double seconds) {
        executor.advance(seconds);
        // Takes the count and resets it, so reads made at once by the call before are included: 1
        // + 2 is the read of `start` and two timed ones.
        return std::exchange(reads, 0);
    };

    monitor.start();
    EXPECT_TRUE(monitor.leftovers->at(0).isMounted);
    EXPECT_EQ(readsWithin(121), 1 + 2);
    monitor.setDetailVisible(true);
    EXPECT_EQ(readsWithin(10), 1 + 3);
    monitor.setWindowVisible(false);
    EXPECT_EQ(readsWithin(30), 0);
    monitor.setWindowVisible(true);
    EXPECT_EQ(readsWithin(0), 1);
    monitor.stop();
    // Must not set the timer going again after the stop.
    monitor.setDetailVisible(false);
    EXPECT_EQ(readsWithin(600), 0);
}

TEST_F(TrackingMonitorTest, AReadOfTheStoreEndsAlsoAfterTheStop)
{
    const TestFolder folder;
    const std::string store = folder / "store.sqlite";
    // Both stores are opened on the file first, so that the monitor finds it in place.
    const JournalStore journal(store);
    const ChangeIndexStore index(store);
    TrackingMonitor monitor({.pipeline = [] { return PipelineStatus(); }, .storeURL = store});
    monitor.start();
    // Stopped while the read may still be under way; its answer must arrive all the same.
    monitor.stop();
    ASSERT_TRUE(waitUntil([&] { return monitor.status->has_value(); }));
    EXPECT_EQ(std::ranges::count(monitor.status->value().rows, "Storage", &TrackingStatus::Row::label), 1);
}

TEST_F(TrackingMonitorTest, AtAGlanceFollowsAScanThatTheUserStarted)
{
    int updates = 0;
    PipelineStatus engine;
    engine.backupScan.emplace().destination.emplace();
    const auto startScan = [&](Kind) { return engine.backupScan->manual.state.emplace(), true; };
    TrackingMonitor monitor({.pipeline = [&] { return engine; },
        .storeProblem = [&] { return ++updates, std::nullopt; },
        .perform = startScan});
    const auto updatesWithin = [&](double seconds) {
        // Reset before the clock moves, unlike in `readsWithin`, so only timed updates count.
        updates = 0;
        executor.advance(seconds);
        return updates;
    };
    monitor.start();
    monitor.setGlanceVisible(true);
    EXPECT_EQ(updatesWithin(11), 0);

    // `startScan` puts a manual state into `engine`, which the monitor sees at its next look.
    // Without it 11 seconds brought no update, with it they bring 5.
    monitor.perform(Kind::startOlderBackupsScan);
    EXPECT_TRUE(monitor.scanMemory->wasStarted(engine.backupScan));
    EXPECT_EQ(updatesWithin(11), 5);
    monitor.setGlanceVisible(false);
    EXPECT_EQ(updatesWithin(11), 0);
}

TEST(TrackingSection, HandsAPressToItsOwner)
{
    std::vector<Kind> pressed;
    const TrackingStatus status{.headline = "Up to date",
        .rows = {{.label = "Older backups", .text = "3 of 31", .action = {{Kind::stopOlderBackupsScan, "Stop"}}}}};
    platform::ui::Shown section(TrackingSection{status, [&](Kind kind) { pressed.push_back(kind); }}, {.width = 500});
    section.press("Stop");
    EXPECT_EQ(pressed, std::vector{Kind::stopOlderBackupsScan});
    EXPECT_NE(section.spoken().find("Change Tracking: Up to date"), std::string::npos);
}

} // namespace
