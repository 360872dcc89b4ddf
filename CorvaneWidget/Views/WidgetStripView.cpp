/*
 * Draws the strip of days, each a cell with a bar and marks above it, or hatching where nothing is
 * known. `WidgetStripView::body` works out one scale and one reserve from all days and hands them
 * to each `DayCell`, so that bars can be compared across the strip. `marks` decides which marks a
 * day gets and `MarksRow` draws them. The hatch and the dotted ring also serve the legend.
 */
#include "CorvaneWidget/Views/WidgetStripView.h"

#include "CorvaneWidget/Views/WidgetPalette.h"
#include "Platform/Interface/Views.h"
#include "Platform/Widgets/Widget.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace corvane {

using namespace platform::ui;

namespace {

using Mark = WidgetStripView::Mark;

constexpr double markSize = 6;
constexpr double markSpacing = 2;
constexpr double markWidth = 1.5;
constexpr double rowSpacing = 3;

// One shape for fill, outline and clip, so that running, finished and unknown days have the same
// corners.
const Shape& barShape()
{
    static const Shape shape = Shape::roundedRectangle(2, 2, 0, 0);
    return shape;
}

// Draws in a fixed order, dotted, rings, stall, whereas the order in `marks` is that of importance
// and settles what is dropped.
struct MarksRow {
    std::vector<Mark> marks;

    Element body() const
    {
        const Color color = WidgetPalette::current().attention();
        const auto count = [&](Mark mark) { return std::count(marks.begin(), marks.end(), mark); };
        Elements row;
        if (count(Mark::dotted) > 0)
            row.push_back(WidgetDottedRing{WidgetPalette::attemptsUnknown(), markWidth});
        for (auto rings = count(Mark::ring); rings > 0; --rings)
            row.push_back(Shape::circle().bordered(color, {.width = markWidth}));
        if (count(Mark::stall) > 0)
            row.push_back(Shape::roundedRectangle(1).bordered(color, {.width = markWidth}));
        for (Element& mark : row)
            mark = mark | frame(markSize, markSize);
        return HStack({.spacing = markSpacing}, std::move(row)) | fillWidth();
    }
};

struct Bar {
    bool running;

    Element body() const
    {
        const Color color = WidgetPalette::current().bar();
        // A running day is hatched rather than filled, and clipped because the hatching reaches
        // beyond the bar.
        const Element bar =
            running ? ZStack({WidgetHatch{4}.stroked(color, 2), barShape().stroked(color, {})}) | clipped(barShape())
                    : barShape().filled(color);
        return bar | widgetAccentable();
    }
};

struct DayCell {
    WidgetDay day;
    double scale;   // completed backups of a full bar
    double reserve; // what a cell keeps free of its bar

    Element body() const
    {
        // An unknown day fills the whole cell, including the part reserved for marks, and gets
        // neither bar nor marks.
        if (day.dayKind() == WidgetDay::Kind::notKnown) {
            const Color color = WidgetPalette::notKnown();
            return ZStack(
                       {WidgetHatch{4}.stroked(color, 1), barShape().stroked(color, {.width = 1, .dashes = {2, 2}})}) |
                   clipped(barShape());
        }
        return GeometryReader([this](Size size) {
            const auto marks = WidgetStripView::marks(day, size.width);
            // A cell lower than the reserve gives 0 and then no bar, instead of a negative height.
            const double height = barHeight(std::max(0.0, size.height - reserve));
            return VStack({.spacing = rowSpacing},
                       {
                           Spacer(0),
                           when(!marks.empty(), [&] { return MarksRow{marks}; }),
                           when(height > 0, [&] { return Bar{day.running} | frame({.height = height}); }),
                       }) |
                   frame(size.width, size.height);
        });
    }

    // With an area of 50 and a scale of 20, 10 backups give 25. A single one would give 2.5 but is
    // raised to 8 percent, 4, to stay visible. A running day gets at least 26 percent, 13, even
    // with nothing completed, while an idle day without backups gets 0.
    double barHeight(double area) const
    {
        const auto completed = static_cast<double>(day.completed);
        const double share = completed < 1 ? 0 : std::clamp(completed / scale, 0.08, 1.0);
        return area * std::max(share, day.running ? 0.26 : 0.0);
    }
};

Element label(const std::string& text, bool isLast)
{
    return Text(text) | font(9, isLast ? Weight::semibold : Weight::regular) | equalDigits() |
           foreground(isLast ? Color::secondary : Color::tertiary) | lineLimit(1) | shrinkable(0.8) | fillWidth();
}

} // namespace

// Pushes marks by importance, then cuts from the end. Five unfinished and one stall give ring,
// stall, ring, ring, as rings stop at three. At width 20, floor(22 / 8) = 2 fit, which leaves ring
// and stall, so both kinds of problem still show.
std::vector<Mark> WidgetStripView::marks(const WidgetDay& day, double width)
{
    std::vector<Mark> marks;
    if (day.unfinished > 0)
        marks.push_back(Mark::ring);
    else if (day.stalls > 0)
        marks.push_back(Mark::stall);
    if (day.dayKind() == WidgetDay::Kind::keptOnly)
        marks.push_back(Mark::dotted);
    if (day.unfinished > 0 && day.stalls > 0)
        marks.push_back(Mark::stall);
    // The first ring is already in, hence the minus one. With nothing unfinished this starts at -1
    // and adds none.
    for (std::int64_t more = std::min<std::int64_t>(day.unfinished, 3) - 1; more > 0; --more)
        marks.push_back(Mark::ring);
    const double fitting = std::floor((width + markSpacing) / (markSize + markSpacing));
    // One mark stays however narrow the column is.
    if (const double kept = std::max(1.0, fitting); kept < static_cast<double>(marks.size()))
        marks.resize(static_cast<std::size_t>(kept));
    return marks;
}

Element WidgetStripView::body() const
{
    const auto scale = static_cast<double>(WidgetStrip::barScale(days));
    // Width 0 is enough to ask, since `marks` keeps one mark at any width if the day has some.
    const bool hasMarks =
        std::any_of(days.begin(), days.end(), [](const WidgetDay& day) { return !marks(day, 0).empty(); });
    // 3 without marks, or 3 + 6 + 3 = 12 as soon as one day has them.
    const double reserve = rowSpacing + (hasMarks ? markSize + rowSpacing : 0); // the same for all: one scale
    const Element cells = HStack(
        {.alignment = Vertical::bottom, .spacing = gap}, {eachIndexed(days, [=](const WidgetDay& day, std::size_t) {
            return DayCell{day, scale, reserve} | fill(Alignment::bottom);
        })});
    const Element texts = HStack({.spacing = gap}, {eachIndexed(labels, [this](const std::string& text, std::size_t i) {
        return label(text, i + 1 == labels.size());
    })});
    // The rule is laid over the cells' bottom edge and forms the line that the bars stand on.
    return VStack({.spacing = rowSpacing},
        {
            cells | frame({.minHeight = height, .idealHeight = height, .maxHeight = maxHeight.value_or(height)}) |
                overlay(Shape::rectangle().filled(WidgetPalette::rule()) | frame({.height = 1}), Alignment::bottom),
            texts,
        });
}

// Starts one height to the left of the rectangle, because each line moves right by that height as
// it rises; otherwise the upper left corner would stay bare. A spacing of 0 or less gives an empty
// path, where the loop would never end.
Path WidgetHatch::path(Rect rect) const
{
    Path path;
    if (spacing > 0)
        for (double x = rect.x - rect.height; x < rect.maxX(); x += spacing)
            path.moveTo({x, rect.maxY()}).lineTo({x + rect.height, rect.y});
    return path;
}

Element WidgetHatch::stroked(Color color, double lineWidth) const
{
    // The lambda holds its own copy of the hatch, so the shape doesn't depend on this object's
    // lifetime.
    return Shape::custom([hatch = *this](Rect rect) { return hatch.path(rect); }).stroked(color, {.width = lineWidth});
}

Element WidgetDottedRing::body() const
{
    // Dashes of length 0 with round caps become dots. Rounding their number spaces them evenly,
    // without a gap where the circle closes: at size 6 and line width 1.5 the circumference is
    // about 14.1, which makes 6 dots about 2.36 apart. The minimum of 4 also rules out dividing by
    // 0.
    return GeometryReader([this](Size size) {
        const double circumference = (std::min(size.width, size.height) - lineWidth) * std::numbers::pi;
        const double dots = std::max(4.0, std::round(circumference / 2.4));
        return Shape::circle().bordered(
            color, {.width = lineWidth, .hasRoundCaps = true, .dashes = {0, circumference / dots}});
    });
}

} // namespace corvane
