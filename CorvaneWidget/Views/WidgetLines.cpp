/*
 * Draws the widget's lines, each a symbol with a text, and wraps parts of the widget in links.
 * `WidgetLines` passes its lines through `WidgetLinked`, which other views use for their own parts
 * too.
 */
#include "CorvaneWidget/Views/WidgetLines.h"

#include "CorvaneWidget/Views/WidgetEnvironment.h"
#include "CorvaneWidget/Views/WidgetPalette.h"
#include "Platform/Interface/Views.h"

#include <algorithm>

namespace corvane {

using namespace platform::ui;

Element WidgetLineView::body() const
{
    // The symbol's fixed width of 12 makes the texts start at the same place whichever symbol a
    // line has.
    return HStack({.alignment = Vertical::firstTextBaseline, .spacing = 6},
               {
                   Symbol(line.symbol) | font(10, line.attention ? Weight::bold : Weight::regular) |
                       frame({.width = 12}) | unspoken(),
                   Text(line.text) | font(11, line.attention ? Weight::semibold : Weight::regular) | idealHeight(),
               }) |
           foreground(line.attention ? WidgetPalette::current().attention() : Color::secondary) |
           fillWidth(Horizontal::leading) | speech({.children = Speech::Children::combined});
}

Element WidgetLinked::body() const
{
    // Without a link, or with links turned off, the inner element is shown as it is.
    return link && environment()[widgetLinksEnabled] ? Link(inner, link->openURL()) : inner;
}

Element WidgetLines::body() const
{
    const auto show = [](const WidgetLine& line) { return WidgetLinked{line.link, WidgetLineView{line}}; };
    return VStack({.alignment = Horizontal::leading, .spacing = spacing}, {each(lines, &WidgetLine::id, show)}) |
           padding({.leading = indent});
}

std::vector<WidgetLine> firstLines(const WidgetContent& content, std::size_t most)
{
    // Cuts a copy. The minimum keeps `resize` from adding blank lines: three lines with `most` 4
    // stay three.
    std::vector<WidgetLine> lines = content.lines;
    lines.resize(std::min(lines.size(), most));
    return lines;
}

} // namespace corvane
