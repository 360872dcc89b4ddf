/*
 * Checks when the application writes a new snapshot for its widget and when it also asks for a
 * reload. A WidgetLifecycle remembers what the widget should be holding, so the tests publish
 * snapshots in sequence, move the clocks between calls and look at the action returned. Quitting,
 * failed writes and a restarted extension each change what must be sent next. A last test covers
 * the choice of the widget’s folder.
 */
#include "Platform/Foundation/Files.h"
#include "Sources/Base/StoreLocation.h"
#include "Sources/WatchdogStatus/WidgetLifecycle.h"
#include "Sources/WatchdogStatus/WidgetLocation.h"

#include <gtest/gtest.h>

using namespace corvane;
using platform::Time;
using Badge = WidgetContent::Badge;

namespace {

constexpr Badge fine = Badge::protected_;
constexpr Badge late = Badge::attention;

/// The application's side of the widget, on a computer that has been awake for `awake` seconds.
struct WidgetLifecycleTest : testing::Test {
    WidgetLifecycle lifecycle;
    double awake = 10000;
    // Counts for now() but not for clock(), so the two drift apart by the time slept. That is how
    // sleep can be told from waiting.
    double asleep = 0;

    Time now() const { return {1'000'000'000 + awake + asleep}; }
    WidgetClock clock() const { return {awake, "boot"}; }

    /// Shows this badge, and from so many seconds on the other one.
    WidgetSnapshot snapshot(Badge badge, std::optional<Badge> then = {}, double later = 0) const
    {
        WidgetSnapshot made;
        made.writtenAt = now();
        made.clock = clock();
        made.entries.push_back({now(), {}});
        made.entries[0].content.badge = badge;
        if (then) {
            made.entries.push_back({now() + later, {}});
            made.entries[1].content.badge = *then;
        }
        return made;
    }
    /// Whether the widget is reloaded. Every snapshot is written.
    bool publish(const WidgetSnapshot& snapshot)
    {
        const WidgetLifecycle::Action action = lifecycle.publish(snapshot, now(), clock());
        EXPECT_EQ(action.write, snapshot);
        return action.reload;
    }
};

} // namespace

TEST_F(WidgetLifecycleTest, ReloadsOnlyWhatWouldLookOtherwise)
{
    EXPECT_TRUE(publish(snapshot(fine)));
    awake += 300;
    EXPECT_FALSE(publish(snapshot(fine)));
    // The change lies 300 + 900 = 1200 seconds after the last reload, when the widget fetches a
    // snapshot unasked. One second earlier, as in the next line, it would still show the old
    // badge, so a reload is needed.
    EXPECT_FALSE(publish(snapshot(fine, late, 900))) << "by then the widget has asked by itself";
    EXPECT_TRUE(publish(snapshot(fine, late, 899)));
    EXPECT_TRUE(publish(snapshot(late)));
}

TEST_F(WidgetLifecycleTest, AWidgetThatAskedByItselfHasTheLastSnapshot)
{
    publish(snapshot(fine));
    awake += 600;
    publish(snapshot(fine, late, 601));
    awake += 600;
    // 1200 seconds after the reload the widget has fetched the second snapshot, which already has
    // the change due one second from now. Compared with the first snapshot, this one would need a
    // reload.
    EXPECT_FALSE(publish(snapshot(fine, late, 1)));
}

TEST_F(WidgetLifecycleTest, SleepMakesAReloadDue)
{
    publish(snapshot(fine));
    asleep = 300;
    EXPECT_FALSE(publish(snapshot(fine)));
    // The sleep is summed up since the last reload, not since the last publish, which was only one
    // second of sleep ago.
    asleep = 301;
    EXPECT_TRUE(publish(snapshot(fine)));
}

TEST_F(WidgetLifecycleTest, QuittingIsToldOnceUnlessTheComputerPowersOff)
{
    publish(snapshot(fine));
    lifecycle.notePoweringOff(now());
    // Thirty seconds after the notice the computer is taken to be going down, so nothing is sent.
    // After 130 seconds it evidently stayed on, and quitting is told after all.
    awake += 30;
    EXPECT_EQ(lifecycle.quitting(now(), clock()), WidgetLifecycle::Action{});
    awake += 100;
    const WidgetLifecycle::Action action = lifecycle.quitting(now(), clock());
    ASSERT_TRUE(action.write && action.reload);
    EXPECT_TRUE(action.write->quit);
    EXPECT_EQ(lifecycle.quitting(now(), clock()), WidgetLifecycle::Action{});
    // After quitting a late result must not overwrite the farewell. Only a failed write makes
    // quitting send it again.
    EXPECT_EQ(lifecycle.publish(snapshot(late), now(), clock()), WidgetLifecycle::Action{});
    lifecycle.writeFailed();
    EXPECT_TRUE(lifecycle.quitting(now(), clock()).write);
}

TEST_F(WidgetLifecycleTest, QuittingBeforeTheFirstCheckLeavesWordToo)
{
    const WidgetLifecycle::Action action = lifecycle.quitting(now(), clock());
    ASSERT_TRUE(action.write);
    EXPECT_EQ(action.write->contentAt(now())->headline, "Quillmere isn’t running");
}

TEST_F(WidgetLifecycleTest, AReloadThatCouldNotBeIsMadeUpFor)
{
    EXPECT_EQ(lifecycle.extensionRestarted(), WidgetLifecycle::Action{});
    publish(snapshot(fine));
    // A restarted extension needs a reload but no new write, as the snapshot is already there.
    EXPECT_EQ(lifecycle.extensionRestarted(), (WidgetLifecycle::Action{std::nullopt, true}));
    EXPECT_TRUE(publish(snapshot(late)));
    // After a failed write the widget cannot hold this snapshot, so the same one has to cause a
    // reload again, but only once.
    lifecycle.writeFailed();
    EXPECT_TRUE(publish(snapshot(late)));
    EXPECT_FALSE(publish(snapshot(late)));
}

TEST(WidgetLocation, OnlyTheDefaultStoreHasAWidgetByItself)
{
    const auto group = [] { return std::optional<std::string>("/group"); };
    const std::string store = StoreLocation::defaultStore();
    EXPECT_EQ(WidgetLocation::directory(store, {{"CORVANE_WIDGET_DIR", ""}}, group), "/group");
    // A store elsewhere, or none, gets no widget folder by itself. Naming one in the environment
    // works even without a store, and a leading tilde becomes the home folder.
    EXPECT_EQ(WidgetLocation::directory("/scratch/store.sqlite", {}, group), std::nullopt);
    EXPECT_EQ(WidgetLocation::directory(std::nullopt, {}, group), std::nullopt);
    EXPECT_EQ(WidgetLocation::directory(std::nullopt, {{"CORVANE_WIDGET_DIR", "~/widget"}}, group),
        platform::folders::home() + "/widget");
}
