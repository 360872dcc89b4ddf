/*
 * Builds a sample of a backup widget at a fixed size: a warning, a chart of fourteen days, two
 * facts and a footer. Its words and numbers are constants, so it reads no model and keeps no
 * state. `largeWidget` makes one `DayCell` from each entry of its list, and a known day's bar gets
 * its height only when layout reports the cell's size. A second pass over the same list makes the
 * day numbers, so bars and labels belong together by index.
 */
#include "Platform/Interface/Showpiece/Samples.h"
#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace showpiece {
namespace {

constexpr Color bar{{0.04, 0.39, 0.84}, {0.30, 0.55, 0.96}};
// Shared by the ring over a bar and the warning symbol at the top, so a change here shows in both.
constexpr Color ring{{0.70, 0.36, 0.0}, {0.95, 0.64, 0.31}};

// Parallel lines at 45 degrees. They stick out at the sides of the rectangle, so both users clip
// them to the bar's shape. `spacing` must be above 0, or the loop never ends.
Shape hatch(double spacing)
{
    return Shape::custom([=](Rect rect) {
        Path path;
        // Each line moves right by the full height as it rises, so the first has to begin one
        // height further left; otherwise the upper left corner stays bare. In a cell 20 wide and
        // 60 high it runs from x = -60 at the bottom to 0 at the top.
        for (double x = rect.x - rect.height; x < rect.maxX(); x += spacing)
            path.moveTo({x, rect.maxY()}).lineTo({x + rect.height, rect.y});
        return path;
    });
}

struct Day {
    int completed;
    // When false, the cell is drawn as a pale hatch of full height and the other fields are not
    // read.
    bool isKnown = true;
    bool hasProblem = false;
    bool isRunning = false;
};

struct DayCell {
    Day day;

    Element body() const
    {
        const Shape shape = Shape::roundedRectangle(2, 2, 0, 0);
        if (!day.isKnown) {
            const Color pale = Color::primary.opacity(0.26);
            return ZStack({hatch(4).stroked(pale, {.width = 1}), shape.stroked(pale, {.width = 1, .dashes = {2, 2}})}) |
                   clipped(shape);
        }
        return GeometryReader([this, shape](Size size) {
            // The 12 points kept free are the ring's 6 and the stack's two gaps of 3, so a full
            // bar still fits below a ring. 16 or more fills the rest: in a cell 62 high, 12 gives
            // 50 * 0.75 = 37.5. Dividing by 16.0 matters, as whole numbers would give 0 for
            // anything below 16.
            const double height = (size.height - 12) * std::min(1.0, day.completed / 16.0);
            return VStack({.spacing = 3},
                       {
                           Spacer(0),
                           day.hasProblem ? Shape::circle().bordered(ring, {.width = 1.5}) | frame(6, 6) : Element(),
                           day.isRunning
                               ? ZStack({hatch(4).stroked(bar, {.width = 2}), shape.stroked(bar, {.width = 1})}) |
                                     clipped(shape) | frame({.height = height})
                               : shape.filled(bar) | frame({.height = height}),
                       }) |
                   frame(size.width, size.height);
        });
    }
};

} // namespace

Element largeWidget()
{
    // Oldest first; the last entry counts as today and is the one still running. The third is
    // unknown, so its 3 never shows.
    const std::vector<Day> days{{12}, {14}, {3, false}, {16}, {9, true, true}, {11}, {13}, {0}, {8}, {15}, {14},
        {12, true, true}, {16}, {6, true, false, true}};
    // The chart's layout priority lets it grow towards 120 points before the spacer above the
    // footer takes what is left.
    return VStack({.alignment = Horizontal::leading, .spacing = 0},
               {
                   HStack({.alignment = Vertical::top, .spacing = 10},
                       {
                           Symbol("exclamationmark.triangle") | font(0.56 * 30, Weight::semibold) | foreground(ring) |
                               frame(30, 30) |
                               background(Color{{0.973, 0.902, 0.824}, {0.95, 0.64, 0.31, 0.18}}, Shape::circle()),
                           VStack({.alignment = Horizontal::leading, .spacing = 1},
                               {
                                   Text("No backup for 3 days") | font(16, Weight::bold) | lineSpacing(1) |
                                       idealHeight(),
                                   Text("Studio NAS can’t be reached. Last backup Monday, 14:10") | font(11) |
                                       foreground(Color::secondary) | idealHeight(),
                               }) |
                               padding({.top = 2}),
                       }),
                   VStack({.alignment = Horizontal::leading, .spacing = 0},
                       {
                           HStack({.spacing = 0}, {Text("Backups"), Spacer(8), Text("November – December")}) |
                               font(11) | foreground(Color::secondary) | padding({.bottom = 6}),
                           HStack({.alignment = Vertical::bottom, .spacing = 3},
                               {eachIndexed(days, [](const Day& day, std::size_t) { return DayCell{day} | fill(); })}) |
                               frame({.minHeight = 62, .idealHeight = 62, .maxHeight = 120}) |
                               overlay(Shape::rectangle().filled(Color::primary.opacity(0.16)) | frame({.height = 1}),
                                   Alignment::bottom),
                           HStack({.spacing = 3}, {eachIndexed(days,
                                                      [&](const Day&, std::size_t index) {
                                                          const bool isToday = index + 1 == days.size();
                                                          // Index 0 gives 18, index 12 gives 30 and index 13
                                                          // wraps to 1, which fits the heading's two months.
                                                          // Gaps of 3 as in the bar row keep the numbers below
                                                          // their bars.
                                                          return Text(std::to_string((index + 17) % 30 + 1)) |
                                                                 font(9, isToday ? Weight::semibold : Weight::regular) |
                                                                 foreground(
                                                                     isToday ? Color::secondary : Color::tertiary) |
                                                                 equalDigits() | shrinkable(0.8) | lineLimit(1) |
                                                                 fillWidth();
                                                      })}) |
                               padding({.top = 3}),
                       }) |
                       padding({.top = 14}) | layoutPriority(1),
                   VStack({.spacing = 4},
                       {
                           HStack({.alignment = Vertical::firstTextBaseline, .spacing = 8},
                               {Text("Not backed up yet") | foreground(Color::secondary), Spacer(8),
                                   Text("1,214 documents") | equalDigits()}),
                           HStack({.alignment = Vertical::firstTextBaseline, .spacing = 8},
                               {Text("Backups go back to") | foreground(Color::secondary), Spacer(8),
                                   Text("11 Sep 2024") | equalDigits()}),
                       }) |
                       font(11) | padding({.top = 10}) |
                       overlay(Shape::rectangle().filled(Color::primary.opacity(0.16)) | frame({.height = 1}),
                           Alignment::top) |
                       padding({.top = 12}),
                   Spacer(6),
                   Text("Checked 14:22") | font(10) | foreground(Color::tertiary),
               }) |
           padding(16) | frame({.width = 338, .height = 354, .alignment = Alignment::topLeading});
}

} // namespace showpiece
