/*
 * Explains the strip's symbols with small swatches and labels, and draws the note that takes a
 * strip's place. The strip itself says which items need explaining, and `swatch` imitates how
 * `WidgetStripView` draws them.
 */
#include "CorvaneWidget/Views/WidgetLegend.h"

#include "CorvaneWidget/Views/WidgetStripView.h"
#include "Platform/Interface/Views.h"
#include "Platform/Widgets/Widget.h"

namespace corvane {

using namespace platform::ui;

namespace {

Element swatch(WidgetStrip::LegendItem item, const WidgetPalette& palette)
{
    const Shape square = Shape::roundedRectangle(1);
    switch (item) {
    case WidgetStrip::LegendItem::backups: return square.filled(palette.bar()) | widgetAccentable();
    case WidgetStrip::LegendItem::problems: return Shape::circle().bordered(palette.attention(), {.width = 1.5});
    case WidgetStrip::LegendItem::attemptsUnknown: return WidgetDottedRing{WidgetPalette::attemptsUnknown(), 1.5};
    case WidgetStrip::LegendItem::notKnown: break;
    }
    const Color color = WidgetPalette::notKnown();
    // The hatching reaches beyond its rectangle, so it is clipped to the square.
    return ZStack({WidgetHatch{3}.stroked(color, 1), square.stroked(color, {.width = 1, .dashes = {2, 1}})}) |
           clipped(square);
}

} // namespace

Element WidgetLegend::body() const
{
    Elements entries;
    // The ideal size keeps labels from being cut short, so that the choice below compares their
    // true widths.
    for (const WidgetStrip::LegendItem item : strip.legendItems())
        entries.push_back(HStack({.spacing = 4},
            {swatch(item, palette) | frame(8, 8), Text(strip.legendLabel(item)) | lineLimit(1) | idealSize()}));
    // One row if it fits the width, otherwise the same entries stacked.
    return ViewThatFits(Axis::horizontal,
               {
                   HStack({.spacing = 10}, entries),
                   VStack({.alignment = Horizontal::leading, .spacing = 3}, entries),
               }) |
           font(10) | foreground(Color::secondary);
}

// The ideal height lets a long note wrap instead of being truncated. The rule lies on the upper
// edge of the padding, 6 above the text.
Element WidgetStripNote::body() const
{
    return Text(note) | font(11) | foreground(Color::tertiary) | idealHeight() | fillWidth(Horizontal::leading) |
           padding({.top = 6}) |
           overlay(Shape::rectangle().filled(WidgetPalette::rule()) | frame({.height = 1}), Alignment::top);
}

} // namespace corvane
