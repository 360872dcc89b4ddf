/*
 * Scrolls by key, wheel and request, and checks which elements exist and where they end up in a
 * small window.
 */
#include "Platform/Interface/Shown.h"
#include "Platform/Interface/Views.h"

#include <gtest/gtest.h>

namespace {

using namespace platform::ui;

Element numberRow(std::size_t index) { return Text("row " + std::to_string(index)); }

TEST(LazyColumns, OnlyRowsNearTheSightAreMadeWhereverTheKeysScroll)
{
    const LazyColumn column(std::vector<double>(4000, 20), numberRow);
    Shown shown(ScrollView({.takesFocus = true}, VStack({Text("above"), column})), {200, 100});
    EXPECT_TRUE(shown.hasText("row 3"));
    // At 20 each, about five rows fit into the height of 100; the bound leaves room for some
    // beyond the edges but not for 4000.
    EXPECT_LT(shown.texts().size(), 20u);

    shown.type({Key::tab});
    EXPECT_TRUE(shown.type({Key::end}));
    // The last row ends at the bottom edge, 100, and is 20 high, so its centre is at 90.
    EXPECT_NEAR(shown.frameOf("row 3999").center().y, 90, 1);
    EXPECT_FALSE(shown.hasText("row 3"));
    EXPECT_FALSE(shown.type({Key::down})) << "left to a scroll view around it";

    shown.show(ScrollView({.takesFocus = true}, VStack({Text("above"), LazyColumn({20, 20}, numberRow)})));
    EXPECT_EQ(shown.texts().size(), 3u);
}

TEST(ScrollViews, AnElementIsRevealedOnceForEachRequest)
{
    const auto strip = [](int request) {
        return ScrollView({.axis = Axis::horizontal},
            HStack({Text("first") | frame({.width = 500}), Text("last") | revealed(request)}));
    };
    Shown shown(strip(0), {100, 40});
    EXPECT_NEAR(shown.frameOf("last").maxX(), 100, 1);
    shown.scroll({50, 10}, -60);
    // The request is still 0, so nothing is revealed again and the edge stays at 100 + 60 = 160.
    shown.show(strip(0));
    EXPECT_NEAR(shown.frameOf("last").maxX(), 160, 1) << "the wheel moves it sideways, and it stays there";
    shown.show(strip(1));
    EXPECT_NEAR(shown.frameOf("last").maxX(), 100, 1);
}

} // namespace
