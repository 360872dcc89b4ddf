/*
 * Tests the strip of days in two ways: by drawing it and counting coloured pixels, and by asking
 * marks which signs fit into a given height. The drawn tests cover the scale of the bars and
 * extreme sizes; the others cover the choice and order of signs when there is little room.
 */
#include "CorvaneWidget/Views/WidgetStripView.h"
#include "Platform/Interface/Shown.h"

#include <QImage>
#include <gmock/gmock.h>

using namespace corvane;
using namespace platform::ui;
using testing::ElementsAre;
using Mark = WidgetStripView::Mark;

namespace {

WidgetDay day(std::int64_t completed, std::int64_t unfinished = 0, std::int64_t stalls = 0)
{
    return {"", "", true, completed, unfinished, stalls};
}

/// How many points high each column is drawn in `area` points; days without marks.
std::vector<int> barHeights(const std::vector<WidgetDay>& days, double area)
{
    constexpr double width = 20;
    constexpr double spacing = 3; // above a bar
    const double count = static_cast<double>(days.size());
    Shown strip(WidgetStripView{days, {}, area + spacing, {}, 0}, {width * count, {}});
    const ImageData data = strip.image(); // keeps the pixels
    std::vector<int> heights;
    for (int column = 0; column < static_cast<int>(days.size()); ++column) {
        // The middle of the column, at 10, 30, 50 and so on, keeps clear of gaps between bars.
        const int x = static_cast<int>(width) * column + static_cast<int>(width) / 2;
        int height = 0;
        // Each row whose blue is above one half adds 1, so the sum is the bar's height wherever it
        // stands in the column.
        for (int y = 0; y < static_cast<int>(area + spacing); ++y)
            height += data.image().pixelColor(x, y).blueF() > 0.5;
        heights.push_back(height);
    }
    return heights;
}

} // namespace

TEST(WidgetStripView, BarsTellTheBackupsOfADay)
{
    // Sixteen backups fill the height, so 8 give 50. One backup would give 6.25 but must be drawn
    // 8 high, so that it stays visible.
    EXPECT_THAT(barHeights({day(0), day(1), day(8), day(16)}, 100), ElementsAre(0, 8, 50, 100));
    // A busier day stretches the scale: against 40 backups, 10 give 25. A negative count must draw
    // nothing.
    EXPECT_THAT(barHeights({day(10), day(40), day(-5)}, 100), ElementsAre(25, 100, 0));
}

TEST(WidgetStripView, MarksThatHaveRoom)
{
    const WidgetDay unwatched{"", "", false, 3};
    WidgetDay unwatchedWithAttempts = unwatched;
    unwatchedWithAttempts.unfinished = 2;
    WidgetDay running{"", "", false};
    running.running = true;

    EXPECT_THAT(WidgetStripView::marks(day(3), 30), ElementsAre());
    EXPECT_THAT(WidgetStripView::marks({"", "", false}, 30), ElementsAre());
    EXPECT_THAT(WidgetStripView::marks(day(0, 0, 2), 30), ElementsAre(Mark::stall));
    // Six attempts went wrong but four signs fit into 30 points. The stall comes second, so the
    // rings can't crowd it out while there is room for two.
    EXPECT_THAT(WidgetStripView::marks(day(0, 5, 1), 30), ElementsAre(Mark::ring, Mark::stall, Mark::ring, Mark::ring));
    EXPECT_THAT(WidgetStripView::marks(day(0, 5, 1), 14), ElementsAre(Mark::ring, Mark::stall));
    EXPECT_THAT(WidgetStripView::marks(day(0, 5, 1), 5), ElementsAre(Mark::ring));
    EXPECT_THAT(WidgetStripView::marks(unwatched, 14), ElementsAre(Mark::dotted));
    EXPECT_THAT(WidgetStripView::marks(running, 14), ElementsAre(Mark::dotted));
    // Two signs fit here. The dotted one keeps its place, so the second unfinished attempt gets no
    // ring.
    EXPECT_THAT(WidgetStripView::marks(unwatchedWithAttempts, 14), ElementsAre(Mark::ring, Mark::dotted));
}

TEST(WidgetStripView, IsDrawnWithoutDaysAndWithoutRoom)
{
    // An empty list leaves no column to divide the width by, yet the strip must keep its height.
    EXPECT_GE(Shown(WidgetStripView{{}, {}, 30, {}, 4}, {200, {}}).size().height, 30);
    // Fourteen columns share 10 points, less than one point each, and the height is only 4.
    Shown narrow(WidgetStripView{std::vector<WidgetDay>(14, day(1, 1, 1)), {}, 4, {}, 4}, {10, {}});
    EXPECT_FALSE(narrow.image().isEmpty());
}
