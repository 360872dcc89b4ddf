/*
 * Checks the plain values below the store without a database: arithmetic on ranges, how coverage
 * rows join up for a path, and the text forms of meta values. Ranges leave out their lower bound,
 * so those that share an end touch without overlapping, and text that can't be read gives no value
 * instead of an error.
 */
#include "Sources/Base/EventRange.h"
#include "Sources/Base/JournalCoverage.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace corvane;
using testing::ElementsAre;
using testing::Pair;

// (10, 20] splits the first range in two, swallows (15, 18] and leaves (40, 50] alone.
TEST(EventRange, SubtractsLeavingTheOrder)
{
    const std::vector<EventRange> ranges{{0, 30}, {40, 50}, {15, 18}};
    EXPECT_THAT(
        subtractRange(ranges, {10, 20}), ElementsAre(EventRange{0, 10}, EventRange{20, 30}, EventRange{40, 50}));
    EXPECT_THAT(subtractRange({{3, 8}}, {8, 9}), ElementsAre(EventRange{3, 8}));
    EXPECT_THAT(subtractRange({{3, 8}}, {0, EventRange::open}), ElementsAre());
    EXPECT_EQ((EventRange{3, 8}).description(), "(3, 8]");
}

TEST(JournalCoverage, ReachesAsFarAsItsRangesTouch)
{
    const auto head = [](std::vector<EventRange> ranges) {
        std::vector<JournalCoverage> rows;
        for (const EventRange& range : ranges)
            rows.push_back({"/", range.lowerExclusive, range.upperInclusive, std::nullopt});
        return coverageForPath(rows, "/a", 50);
    };
    // Rows may come in any order: from 50 the second leads to 100 and the first on to 200.
    EXPECT_EQ(head({{100, 200}, {0, 100}}), 200u);
    EXPECT_EQ(head({{0, 100}, {150, 200}}), 100u);
    EXPECT_EQ(head({{60, 100}}), std::nullopt);
    // A range that ends right at the start still covers it, while one that ends at 49 doesn't.
    EXPECT_EQ(head({{0, 50}}), 50u);
    EXPECT_EQ(head({{0, 49}}), std::nullopt);

    EXPECT_TRUE(isWindowCovered({{"/", 100, 200, {}}, {"/", 0, 100, {}}}, "/a", 50, 180));
    EXPECT_FALSE(isWindowCovered({{"/", 0, 100, {}}, {"/", 120, 200, {}}}, "/a", 50, 180));
    // An empty window needs no rows.
    EXPECT_TRUE(isWindowCovered({}, "/a", 70, 70));
}

// "/Users/an" is a prefix of the text but not a folder above the file.
TEST(JournalCoverage, CountsForWhatItsScopeHolds)
{
    for (const auto& [scope, counts] : std::vector<std::pair<std::string, bool>>{{"/", true}, {"/Users", true},
             {"/Users/ann/a.txt", true}, {"/Users/an", false}, {"/Users/ann/a.txt.d", false}})
        EXPECT_EQ(isWindowCovered({{scope, 0, 9, {}}}, "/Users/ann/a.txt", 1, 9), counts) << scope;
}

TEST(JournalMeta, LeavesOutWhatItCannotRead)
{
    // A single plus sign is allowed. The largest 64-bit value is read and equals the open end; one
    // more overflows and is refused.
    EXPECT_EQ(JournalMeta::eventID("+18446744073709551615"), EventRange::open);
    for (const char* text : {"", "+", "-1", "+-1", "++1", " 1", "1 ", "0x1", "18446744073709551616"})
        EXPECT_EQ(JournalMeta::eventID(text), std::nullopt) << text;

    // Entries need a name and two numbers, so C, D, E and F drop out. G keeps 1 to 2 although an
    // unreadable x stands before them.
    EXPECT_THAT(JournalMeta::spans("B:5-9,A:1-2,,C,D:7,E:1-2-3,F:1-2:3,G:x-1-2"),
        ElementsAre(Pair("A", EventRange{1, 2}), Pair("B", EventRange{5, 9}), Pair("G", EventRange{1, 2})));
    EXPECT_EQ(JournalMeta::text({{"B", {5, 9}}, {"A", {1, 2}}}), "A:1-2,B:5-9");
    EXPECT_EQ(JournalMeta::payload("|10-20", ""), "10-20");
    EXPECT_EQ(JournalMeta::payload("10-20", ""), std::nullopt);
}
