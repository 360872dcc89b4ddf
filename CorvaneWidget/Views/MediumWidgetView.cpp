/*
 * Lays out the medium widget as a header, one or two lines and a week's strip or its note. `body`
 * lists four versions of the column from largest to smallest, and the first that fits the height
 * is shown.
 */
#include "CorvaneWidget/Views/WidgetHeader.h"
#include "CorvaneWidget/Views/WidgetLegend.h"
#include "CorvaneWidget/Views/WidgetLines.h"
#include "CorvaneWidget/Views/WidgetStripView.h"
#include "CorvaneWidget/Views/WidgetView.h"
#include "Platform/Interface/Views.h"

namespace corvane {

using namespace platform::ui;

namespace {

enum class StripSize { full, compact, none };

Element week(const WidgetStrip& strip, StripSize size)
{
    WidgetStripView view{strip.recentDays(7), {}, 30, std::nullopt, 4};
    // The full strip is fixed at 30, while the compact one accepts anything from 20 to 30 and so
    // still uses the room there is.
    if (size == StripSize::compact) {
        view.height = 20;
        view.maxHeight = 30;
    }
    for (const WidgetDay& day : view.days)
        view.labels.push_back(day.weekday);
    return WidgetLinked{
        WidgetLink::glance, view | speech({.label = strip.weekAccessibility, .children = Speech::Children::ignored})};
}

Element column(const WidgetContent& content, std::size_t mostLines, StripSize stripSize)
{
    const std::vector<WidgetLine> lines = firstLines(content, mostLines);
    Element strip;
    if (stripSize != StripSize::none && content.strip)
        strip = week(*content.strip, stripSize);
    else if (stripSize != StripSize::none && content.stripNote)
        strip = WidgetStripNote{*content.stripNote};
    // The header's badge of 26 plus its spacing of 10, which aligns the lines with the headline.
    constexpr double belowHeadline = 36;
    return VStack({.alignment = Horizontal::leading, .spacing = 0},
               {
                   WidgetHeader{content, false},
                   when(!lines.empty(),
                       [&] {
                           return WidgetLines{lines, belowHeadline, 3} | padding({.top = 8});
                       }),
                   Spacer(6),
                   strip,
               }) |
           fill(Alignment::topLeading);
}

} // namespace

Element MediumWidgetView::body() const
{
    // The strip shrinks, then goes, before the second line does. Without a strip or note the first
    // three versions are alike.
    return ViewThatFits(Axis::vertical, {
                                            column(content, 2, StripSize::full),
                                            column(content, 2, StripSize::compact),
                                            column(content, 2, StripSize::none),
                                            column(content, 1, StripSize::none),
                                        });
}

} // namespace corvane
