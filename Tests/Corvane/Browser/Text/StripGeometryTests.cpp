/*
 * Checks how backups are grouped into slots, how the slots share a given width, and which texts
 * and lookups come out for them. A test spells its history as a string with one letter per backup;
 * tallies turns that into dated tallies, slots groups them, and the geometry works on the groups.
 * The last letter falls on a fixed Saturday at 14:00 UTC, so day names and Today come out the same
 * whenever the tests run.
 */
#include "CorvaneAppModel/GlanceStripGeometry.h"

#include "Corvane/Browser/Glance/GlanceStripData.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Sources/Browse/Glance/Glance.h"

#include <gmock/gmock.h>

using namespace corvane;
using namespace platform::durations;
using platform::Time;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

using Geometry = GlanceStripGeometry;

const platform::Calendar calendar("UTC");
const Time now = *calendar.date({2026, 10, 3, 14}); // a Saturday
const BrowserText text{now, calendar, platform::Locale("en_GB"), "/Users/a"};

/// A tally for each letter, the last one of `now`: k known, u unknown, t unknown and thinned, l listed with a later
/// one.
std::vector<GlanceBackupTally> tallies(std::string_view kinds, double distance = hour)
{
    std::vector<GlanceBackupTally> made;
    // Begins one step before the first backup, because the loop adds a step ahead of each tally:
    // "kk" an hour apart gives 13:00 and 14:00.
    Time date = now - distance * static_cast<double>(kinds.size());
    for (const char kind : kinds) {
        date = date + distance;
        made.emplace_back(BrowseBackup::forKey(
            date.floorSeconds(), kind == 'k' ? BackupTrust::exact : BackupTrust::unknown, kind == 't'));
        if (kind == 'l')
            made.back().backup.listedWith = SpanningSet();
    }
    return made;
}

Geometry::Slots slots(std::string_view kinds, double distance = hour)
{
    return Geometry::slots(tallies(kinds, distance));
}

TEST(StripGeometry, OnlyPlainUnknownNeighboursShareASlot)
{
    std::vector<std::size_t> sizes;
    // The letters split into k, uu, k, u, k, uu, t, u, l and uuu. A thinned or listed backup ends
    // a run of unknown ones and gets a slot to itself.
    for (const GlanceStripSlot& slot : slots("kuukukuutuluuu"))
        sizes.push_back(slot.tallies.size());
    EXPECT_THAT(sizes, ElementsAre(1, 2, 1, 1, 1, 2, 1, 1, 1, 3));
    EXPECT_EQ(Geometry::marks(tallies("kl")), (Geometry::Marks{.none = true}));
    // 10 is a quarter of 40 but gets more than half of 44, so heights are not proportional to
    // counts. The second call has a maximum of 0, where a plain ratio would divide by zero.
    EXPECT_DOUBLE_EQ(Geometry::barHeight(10, 40), 23.5);
    EXPECT_DOUBLE_EQ(Geometry::barHeight(1, 0), 44);
}

TEST(StripGeometry, SlotsAreCappedAndThePendingBlockGrowsWhenLate)
{
    // Slots stop growing at 22, so the seventh begins at 6 × 22 = 132 although 600 has room for
    // more. They end at 154, and the pending block follows after a gap of 2.
    const Geometry::Layout layout = Geometry::fit(slots("kkkkkkk"), {}, {.width = 600}, false);
    EXPECT_EQ(layout.items.back().x, 132);
    EXPECT_EQ(layout.pendingX, 156);
    EXPECT_DOUBLE_EQ(layout.pendingWidth, 35.2);
    EXPECT_EQ(layout.barWidth, 12);
    const Geometry::Layout late =
        Geometry::fit(slots("kkkkkkk"), {}, {.width = 600, .age = 5 * day, .isLate = true}, false);
    // The late block takes a quarter of the width that it and the seven slots have together: w /
    // (w + 154) = 0.25 gives about 51.3 instead of 35.2.
    EXPECT_DOUBLE_EQ(late.pendingWidth / (late.pendingWidth + 7 * 22), 0.25);
}

TEST(StripGeometry, FillsANarrowRoomExactlyAndKeepsLabelsTheirWidth)
{
    const Geometry::Slots mixed = slots("kkuuklkkuuukkkkkkkkk");
    // Slot 3 is the k after the first uu, so the break of 9 days lies between slots 2 and 3 and
    // cuts the strip into two segments.
    const Geometry::Breaks breaks{{mixed[3].lastBackupID(), 9}};
    for (double width = 260; width < 480; width += 7) {
        const Geometry::Layout layout = Geometry::fit(mixed, breaks, {.width = width, .runLabelWidth = 50}, false);
        EXPECT_NEAR(layout.contentWidth(), width, 1e-9);
        // The run uu keeps 8 more than its label's 50 at every width tried.
        EXPECT_EQ(layout.items[2].width, 58);
        EXPECT_GE(layout.pendingWidth, 30);
        ASSERT_EQ(layout.segments().size(), 2U);
        EXPECT_NEAR(layout.segments()[1].from - layout.segments()[0].to, 12, 1e-9);
    }
}

TEST(StripGeometry, FallsBackToDaysAndThenScrolls)
{
    const Geometry::Slots backups = slots(std::string(100, 'k'));
    const auto mode = [&](double width, const Geometry::Slots& days) {
        const Geometry::Layout layout = Geometry::layout(backups, {}, days, {}, {.width = width});
        return std::string(layout.byDay ? "days" : "backups") + (layout.scrolls ? " scrolling" : "");
    };
    const Geometry::Slots days = slots(std::string(20, 'k'), day);
    // The edges fit slots of at least 6, the gap of 2 and a pending block of at least 30: 100 × 6
    // + 32 = 632 for backups and 20 × 6 + 32 = 152 for days. So 631 and 151 each miss by one.
    EXPECT_EQ(mode(632, days), "backups");
    EXPECT_EQ(mode(631, days), "days");
    EXPECT_EQ(mode(151, days), "days scrolling");
    EXPECT_EQ(mode(631, {}), "backups scrolling");
}

TEST(StripGeometry, DayNamesGiveWayToToday)
{
    const auto names = [](const Geometry::Slots& some, bool hasToday, double labelWidth, Time today = now) {
        const Geometry::Axis axis = Geometry::axis(Geometry::fit(some, {}, {.width = 600}, false), hasToday,
            {today, calendar, text.locale, "Today"}, [&](const std::string&) { return labelWidth; });
        std::string labels;
        for (const Geometry::AxisLabel& label : axis.labels)
            labels += label.text + " ";
        return labels + std::to_string(axis.marks.size());
    };
    // Slots are 22 wide here, so labels of 18 leave 4 between neighbours and fit, while labels of
    // 19 leave 3 and do not. Thu and Fri are then dropped, and Today stays.
    EXPECT_EQ(names(slots("kkkk", day), true, 18), "Wed Thu Fri Today 3");
    EXPECT_EQ(names(slots("kkkk", day), true, 19), "Wed Today 3");
    EXPECT_EQ(names(slots("kk", day), false, 18, now + day), "Fri Sat Today 2");
    // The run begins on the day of the slot before it, which has named that day already.
    EXPECT_EQ(names(slots("kuuuuu", 12 * hour), true, 10), "Thu Fri–Today 0");
}

TEST(StripData, MapsBackupsToTheSlotsThatShowThem)
{
    Glance glance;
    glance.tallies = tallies("kkuuuuk", 12 * hour); // Wednesday 14:00 to Saturday 14:00
    // Copied before the counts below are set, so the 25 does not reach the days and their maximum
    // is 10.
    glance.dayTallies = {glance.tallies[0], glance.tallies[2], glance.tallies[4], glance.tallies[5], glance.tallies[6]};
    const auto id = [&](std::size_t index) { return glance.tallies[index].id(); };
    glance.tallies[0].changed = 25;
    glance.tallies[2].changed = 99; // not known, so not counted
    const GlanceStripData data(glance, text);

    // Backups 2 to 5 form one unknown run, and a run goes by the ID of its last backup.
    EXPECT_EQ(data.slotKey(id(3)), id(5));
    EXPECT_EQ(data.slotKey(1), std::nullopt);
    EXPECT_EQ(data.dayOf.at(id(1)), id(5)) << "its day lies inside a run of unknown days";
    EXPECT_EQ(data.backups.maxCount, 25);
    EXPECT_EQ(data.days.maxCount, 10);
    EXPECT_TRUE(data.hasToday);
    EXPECT_EQ(data.backups.help.at(id(5)), "4 backups, Thu–Today · Changes not known");
}

TEST(StripData, TellsLongGapsAndWhyChangesAreMissing)
{
    Glance glance;
    glance.tallies = tallies("kk", 2 * hour);
    EXPECT_THAT(GlanceStripData(glance, text).backups.barHelp(now.floorSeconds()), Not(HasSubstr("Changes since")));
    glance.tallies = tallies("kk", 7 * day);
    EXPECT_THAT(GlanceStripData(glance, text).backups.barHelp(now.floorSeconds()), HasSubstr("Changes since"));
    EXPECT_TRUE(GlanceStripData(glance, text).backups.breaks.empty());
    glance.isExtended = true;
    // A break is stored under the later of the two backups, with the length of the gap in days.
    EXPECT_EQ(GlanceStripData(glance, text).backups.breaks, (Geometry::Breaks{{now.floorSeconds(), 7}}));

    glance.tallies = tallies("uu");
    // Both backups share one slot. While the set holds just the later one, the help speaks of
    // waiting; it promises background scanning once the earlier one is in the set too.
    glance.unknownWithSeveralDestinations = glance.fillsInByItself = {now.floorSeconds()};
    EXPECT_THAT(GlanceStripData(glance, text).backups.barHelp(now.floorSeconds()),
        HasSubstr("not known. Scanning older backups waits"));
    glance.fillsInByItself.insert(glance.tallies[0].id());
    EXPECT_THAT(GlanceStripData(glance, text).backups.barHelp(now.floorSeconds()),
        HasSubstr("It scans them in the background"));
}

} // namespace
