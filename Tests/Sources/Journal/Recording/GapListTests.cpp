/*
 * Checks how GapList joins, cuts and orders gaps, hands them out one at a time for filling, and
 * sets aside those that keep failing from the same start. A Gap is built here from a range, a
 * count and a time before which it isn't offered; the range excludes its lower end.
 */
#include "Sources/Journal/Recording/GapList.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvane {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Gap = GapList::Gap;

GapList listOf(const std::vector<Gap>& gaps)
{
    GapList list(3, 3);
    for (const Gap& gap : gaps)
        list.add(gap, {});
    return list;
}

TEST(GapList, JoinsWhatTouchesAndLeavesOutWhatIsLost)
{
    struct Case {
        std::vector<Gap> listed;
        EventRange added;
        std::vector<EventRange> lost;
        std::vector<Gap> expected;
    };
    // (10, 20] and (20, 30] touch and join. Joining three keeps the higher count, 2, and the later
    // time, 9. (6, 19] touches neither neighbour, since (5, 6] and (19, 20] lie between. A lost
    // stretch is cut out, which can split the added range in two.
    const Case cases[] = {
        {{{{20, 30}, 2, {5}}}, {10, 20}, {}, {{{10, 30}, 2, {5}}}},
        {{{{1, 5}, 1, {9}}, {{20, 30}, 2, {5}}}, {5, 20}, {}, {{{1, 30}, 2, {9}}}},
        {{{{1, 5}}, {{20, 30}}}, {6, 19}, {}, {{{1, 5}}, {{6, 19}}, {{20, 30}}}},
        {{}, {10, 20}, {{15, 18}}, {{{10, 15}}, {{18, 20}}}},
        {{}, {10, 20}, {{12, EventRange::open}}, {{{10, 12}}}},
        {{}, {10, 20}, {{5, 25}}, {}},
        {{}, {20, 20}, {}, {}},
    };
    for (const Case& one : cases) {
        GapList list = listOf(one.listed);
        list.add({one.added}, one.lost);
        EXPECT_EQ(list.gaps(), one.expected) << one.added.description();
    }
}

TEST(GapList, OffersTheNewestGapThatMayBeTriedNow)
{
    // The gap with count 3 is passed over. At 50 the newer gap (30, 40] must still wait for 100,
    // so the older one is given.
    GapList list = listOf({{{10, 20}, 0, {50}}, {{30, 40}, 2, {100}}, {{50, 60}, 3}});
    EXPECT_EQ(list.nextFill(), platform::Time{50});
    EXPECT_EQ(list.beginFill({49}), std::nullopt);
    EXPECT_EQ(list.beginFill({50})->range, (EventRange{10, 20}));
    EXPECT_EQ(list.beginFill({200}), std::nullopt) << "one at a time";

    list.add({{20, 25}}, {});
    EXPECT_THAT(
        list.ranges(), ElementsAre(EventRange{10, 20}, EventRange{20, 25}, EventRange{30, 40}, EventRange{50, 60}))
        << "what is being filled stays as it is";
    EXPECT_TRUE(list.remove({10, 20}));
    EXPECT_FALSE(list.remove({10, 20}));
    list.endFill();
    EXPECT_EQ(list.beginFill({100})->range, (EventRange{30, 40}));
}

TEST(GapList, LeavesStuckGapsAlone)
{
    GapList list(3, 3);
    list.setStuckCounts({{10, 3}, {30, 2}, {70, 5}});
    // Starts at 10, whose stuck count has reached 3, so the gap gets that count. The next range
    // overlaps it and is cut to (20, 40] instead of joining.
    list.add({{10, 20}}, {});
    list.add({{15, 40}}, {});
    EXPECT_THAT(list.gaps(), ElementsAre(Gap{{10, 20}, 3}, Gap{{20, 40}, 0}));
    // No gap starts at 30 or 70, so just 10 keeps its count.
    list.pruneStuckCounts();
    EXPECT_EQ(list.stuckText(), "10:3");
    EXPECT_EQ(list.gapsText(), "10-20,20-40");
    // Empty pieces are ignored, so "30::2" still gives 30 and 2; "5", "7:8:9" and "x:1" are
    // skipped, having too few parts, too many, or one that is no number.
    EXPECT_THAT(GapList::stuckCounts("10:3,,x:1,5,7:8:9,30::2"),
        ElementsAre(
            std::pair<const std::uint64_t, std::int64_t>(10, 3), std::pair<const std::uint64_t, std::int64_t>(30, 2)));
}

} // namespace
} // namespace corvane
