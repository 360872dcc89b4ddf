/*
 * Checks how a snapshot becomes what the widget shows: its age, the entries and reload date of a
 * plan, the strip put into status entries, and the content at one date. The helpers build a
 * snapshot written at uptime 5000 in session "A", with dates relative to a fixed `now`, so a case
 * is chosen by the clock reading and the offsets passed in. `shown` turns entries back into
 * offsets and headlines for comparison. The last test starts from the sample snapshot instead.
 */
#include "Tests/WidgetModel/Samples.h"

#include <gmock/gmock.h>

#include <limits>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;

namespace {

// Fixed, so that no expected date depends on when the tests run.
constexpr Time now{1'700'000'000};

WidgetSnapshot::Entry entry(double after, const std::string& headline, bool attention = false)
{
    WidgetSnapshot::Entry made{now + after, samples::plainContent(headline)};
    // `attention` is part of renderKey(), so entries that differ in it count as different looks.
    made.content.attention = attention;
    return made;
}

WidgetSnapshot snapshotWith(std::vector<WidgetSnapshot::Entry> entries)
{
    WidgetSnapshot snapshot;
    snapshot.clock = {5000, "A"};
    snapshot.entries = std::move(entries);
    snapshot.notRunning = samples::plainContent("not running");
    return snapshot;
}

/// Seconds from now with the headline shown from then on.
std::vector<std::pair<double, std::string>> shown(const std::vector<WidgetSnapshot::Entry>& entries)
{
    std::vector<std::pair<double, std::string>> list;
    for (const auto& one : entries)
        list.emplace_back(one.date - now, one.content.headline);
    return list;
}

WidgetStrip stripNamed(const std::string& title)
{
    WidgetStrip strip;
    strip.title = title;
    return strip;
}

} // namespace

// The age is counted from 5000 only if the reading isn't lower and its session isn't known to
// differ; otherwise it is the whole uptime. A missing session rules nothing out, so 5900 still
// gives 900.
TEST(WidgetTimeline, AgeIsCountedAwake)
{
    const WidgetSnapshot snapshot = snapshotWith({});
    const auto notANumber = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(snapshot.age({5900, "A"}), 900);
    EXPECT_EQ(snapshot.age({5900, "B"}), 5900) << "another start of the computer";
    EXPECT_EQ(snapshot.age({5900, {}}), 900);
    EXPECT_EQ(snapshot.age({600, "B"}), 600);
    EXPECT_EQ(snapshot.age({600, "A"}), 600) << "the clock went back";
    EXPECT_EQ(snapshot.age({600, {}}), 600);
    EXPECT_EQ(snapshot.age({notANumber, "B"}), 0);
}

TEST(WidgetTimeline, AsksAgainWhenTheSnapshotTurnsStale)
{
    WidgetSnapshot snapshot = snapshotWith({entry(0, "fresh")});
    snapshot.staleEntries = {entry(0, "stale")};
    // An age of 900 leaves 300 of the 1200 seconds; after another boot the age is 600, which
    // leaves 600.
    EXPECT_EQ(snapshot.planTimeline(now, {5900, "A"}).reloadDate, now + 300);
    EXPECT_EQ(snapshot.planTimeline(now, {600, "B"}).reloadDate, now + 600);

    // 6200 - 5000 is exactly 1200, which already counts as stale.
    const auto stale = snapshot.planTimeline(now, {6200, "A"});
    EXPECT_EQ(stale.reloadDate, std::nullopt);
    EXPECT_THAT(shown(stale.entries), ElementsAre(std::pair(0.0, "stale")));
    snapshot.staleEntries.clear();
    EXPECT_THAT(shown(snapshot.planTimeline(now, {6200, "A"}).entries), ElementsAre(std::pair(0.0, "fresh")));

    // The age of 900 would still be fresh, but `quit` is looked at first.
    snapshot.quit = true;
    const auto quit = snapshot.planTimeline(now, {5900, "A"});
    EXPECT_EQ(quit.reloadDate, std::nullopt);
    EXPECT_THAT(shown(quit.entries), ElementsAre(std::pair(0.0, "not running")));
}

TEST(WidgetTimeline, BeginsNowWithWhatIsInForce)
{
    const WidgetClock clock{5000, "A"};
    const auto shownFor = [&](std::vector<WidgetSnapshot::Entry> entries) {
        return shown(snapshotWith(std::move(entries)).planTimeline(now, clock).entries);
    };
    // "b" is the last entry already due, so it moves from -600 to 0 and "a" is dropped.
    EXPECT_THAT(shownFor({entry(-3600, "a"), entry(-600, "b"), entry(600, "c")}),
        ElementsAre(std::pair(0.0, "b"), std::pair(600.0, "c")));
    // Nothing is due yet, so the first entry is brought forward from 60 to 0.
    EXPECT_THAT(shownFor({entry(60, "a"), entry(600, "b")}), ElementsAre(std::pair(0.0, "a"), std::pair(600.0, "b")));
    EXPECT_TRUE(shownFor({}).empty());
}

// The live window includes 10800 itself. After it, an entry is compared with the last one kept:
// 10801 looks like 10800 and goes, 20000 adds attention and stays, 20001 looks like 20000 and
// goes, 30000 loses attention and stays.
TEST(WidgetTimeline, FarAheadOnlyWhatChangesTheLook)
{
    const auto plan =
        snapshotWith({entry(0, "now"), entry(10800, "last of the live ones"), entry(10801, "dropped"),
                         entry(20000, "alarm", true), entry(20001, "dropped", true), entry(30000, "calm")})
            .planTimeline(now, {5000, "A"});
    EXPECT_THAT(shown(plan.entries), ElementsAre(std::pair(0.0, "now"), std::pair(10800.0, "last of the live ones"),
                                         std::pair(20000.0, "alarm"), std::pair(30000.0, "calm")));
}

TEST(WidgetTimeline, StatusEntriesGetTheStripInForce)
{
    WidgetSnapshot snapshot = snapshotWith({entry(-7200, "early"), entry(0, "b"), entry(3600, "c"), entry(7200, "d")});
    // Only entries of kind `status` take a strip from the list, so this one keeps its own.
    snapshot.entries[2].content.kind = WidgetContent::Kind::notRunning;
    snapshot.entries[2].content.strip = stripNamed("its own");
    snapshot.entries[3].content.strip = stripNamed("replaced");
    snapshot.strips = {{now - 3600, stripNamed("first")}, {now + 3600, stripNamed("second")}, {now + 7200, {}}};

    const auto merged = snapshot.mergedEntries(snapshot.entries);
    EXPECT_EQ(merged[0].content.strip, stripNamed("first")) << "none is in force yet";
    EXPECT_EQ(merged[1].content.strip, stripNamed("first"));
    EXPECT_EQ(merged[2].content.strip, stripNamed("its own"));
    // The strip in force from 7200 is empty, and that emptiness replaces the entry's own strip
    // too.
    EXPECT_EQ(merged[3].content.strip, std::nullopt);
    EXPECT_EQ(snapshot.contentAt(now + 10)->strip, stripNamed("first"));

    // With no strips at all, the entries come back untouched, "replaced" included.
    snapshot.strips.clear();
    EXPECT_EQ(snapshot.mergedEntries(snapshot.entries), snapshot.entries);
}

TEST(WidgetTimeline, ContentAtADateHasFinishedWords)
{
    WidgetSnapshot snapshot = samples::snapshot();
    // 720 seconds after `since` reads as 12 minutes; the marker is already filled in.
    const Time since = snapshot.entries[0].content.elapsed->since;
    EXPECT_EQ(snapshot.contentAt(since + 720)->subtitle->full, "Studio · 12 min ago");
    EXPECT_EQ(snapshot.contentAt(since + 86400)->headline, "Later") << "however old it is";
    snapshot.entries.clear();
    EXPECT_EQ(snapshot.contentAt(since), std::nullopt);
    snapshot.quit = true;
    EXPECT_EQ(snapshot.contentAt(since), snapshot.notRunning);
}
