/*
 * Draws what lies behind the bars of the week strip: day marks, the base line, brackets for inner
 * backups and the day names. GlanceStripGeometry decides where marks and labels go, and this code
 * supplies the text widths it needs for that. Lines share one canvas, while each name is a text
 * layer above it. All of them use the x positions of the layout that also places the bars, so both
 * must get the same one.
 */
#include "Corvane/Browser/Glance/GlanceStripAxis.h"

#include "Corvane/Browser/Glance/StripStyle.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Views.h"

#include <algorithm>

using namespace platform::ui;

namespace corvane {

namespace {

// A weekday's name must fit under a single slot, or days with one backup would lose theirs.
constexpr Font dayFont{9};
constexpr double labelShift = 1; // into the geometry's inset
constexpr double labelSlack = 1; // a text's width is rounded up and includes its side bearings
constexpr Font todayFont{10, Weight::medium};
constexpr double baseline = stripStyle::cellHeight;

// Joins each inner backup to the later backup that its stretch names. For bars 8 wide at x 10 and
// x 30 the bracket runs from 14 to 34, with its ends pointing up to the bars.
Path innerBackupBrackets(const GlanceStripData& data, const GlanceStripGeometry::Layout& layout)
{
    const auto middleOf = [](const GlanceStripGeometry::Layout::Item& item) { return item.x + item.width / 2; };
    Path brackets;
    for (const auto& item : layout.items) {
        const auto stretch = data.inner.find(item.slot.lastBackupID());
        if (layout.byDay || stretch == data.inner.end())
            continue;
        // The later backup may share a bar, so its ID is first translated into the key of a slot.
        // The projection wraps each key in an optional to match that result; an empty one equals
        // none of them.
        const auto later = std::ranges::find(layout.items, data.slotKey(stretch->second.until.id),
            [](const auto& other) { return std::optional(other.slot.lastBackupID()); });
        // Where the later backup has no bar in this layout, the bracket would have no end, so it
        // is left out.
        if (later == layout.items.end())
            continue;
        brackets.moveTo({middleOf(item), baseline + 1.5}).lineTo({middleOf(item), baseline + 4});
        brackets.lineTo({middleOf(*later), baseline + 4}).lineTo({middleOf(*later), baseline + 1.5});
    }
    return brackets;
}

Element dayLabel(const GlanceStripGeometry::AxisLabel& label, double width)
{
    const Font labelFont = label.isToday ? todayFont : dayFont;
    // Keeps the last names inside the strip: at a width of 300, a text 30 wide starts at 270 at
    // the latest.
    const double x =
        std::min(label.x + GlanceStripGeometry::labelInset - labelShift, width - textSize(label.text, labelFont).width);
    return Text(label.text) | font(labelFont) | foreground(label.isToday ? Color::primary : Color::secondary) |
           idealSize() | offset(x, baseline + (label.isToday ? 2 : 3));
}

} // namespace

Element glanceStripAxis(
    const GlanceStripData& data, const GlanceStripGeometry::Layout& layout, const BrowserText& text, double width)
{
    const StripDayNames names{text.now, text.calendar, text.locale, wording::today(), data.byDate};
    // The shift and the slack are taken off the measured width, so a text of 20 counts as 18.
    // Names that only just fit under their slot are thus kept.
    const GlanceStripGeometry::Axis axis = GlanceStripGeometry::axis(layout, data.hasToday, names,
        [](const std::string& label) { return textSize(label, dayFont).width - labelShift - labelSlack; });

    // The canvas gets its own marks, segments and finished brackets, so drawing doesn't depend on
    // data or layout, which are only references here.
    Elements layers{Canvas([marks = axis.marks, segments = layout.segments(),
                               brackets = innerBackupBrackets(data, layout)](Drawing& drawing, Size) {
        for (const double x : marks)
            drawing.fill(Rect{x, 4, 1, stripStyle::areaHeight - 4}, Color::secondary.opacity(0.2));
        for (const auto& segment : segments)
            drawing.fill(Rect{segment.from, baseline, segment.to - segment.from, 0.5}, Color::secondary.opacity(0.35));
        drawing.stroke(brackets, stripStyle::bracketColor);
    })};
    for (const GlanceStripGeometry::AxisLabel& label : axis.labels)
        layers.push_back(dayLabel(label, width));
    return ZStack(Alignment::topLeading, std::move(layers)) | unspoken();
}

} // namespace corvane
