/*
 * Lays out the small widget: the badge on top, headline and subtitle below it, and a foot line at
 * the bottom if there is room. `body` builds the column with and without the foot line and shows
 * the first that fits the height.
 */
#include "CorvaneWidget/Views/WidgetBadge.h"
#include "CorvaneWidget/Views/WidgetEnvironment.h"
#include "CorvaneWidget/Views/WidgetLines.h"
#include "CorvaneWidget/Views/WidgetTexts.h"
#include "CorvaneWidget/Views/WidgetView.h"
#include "Platform/Interface/Views.h"

namespace corvane {

using namespace platform::ui;

Element SmallWidgetView::body() const
{
    // Headline and subtitle are spoken as this one label, whose elapsed time stands still if
    // `widgetFrozenNow` is set. The foot line lies outside it and is spoken separately.
    const Speech spoken{
        .label = elapsedText(content.accessibilityLabel, content.elapsed, environment()[widgetFrozenNow]),
        .children = Speech::Children::ignored,
    };
    const Element texts = VStack({.alignment = Horizontal::leading, .spacing = 3},
                              {
                                  WidgetHeadline{content, 15},
                                  when(content.subtitle,
                                      [&](const WidgetText& text) {
                                          return WidgetSubtitle{text, content.elapsed, 11};
                                      }),
                              }) |
                          padding({.top = 8}) | speech(spoken);
    const auto column = [&](bool hasFootLine) {
        // The foot line is a plain `WidgetLineView`, without the link that the larger widgets'
        // lines may have.
        return VStack({.alignment = Horizontal::leading, .spacing = 0},
                   {
                       WidgetBadge{content, 26},
                       texts,
                       Spacer(6),
                       when(hasFootLine && content.footLine, [&] { return WidgetLineView{*content.footLine}; }),
                   }) |
               fill(Alignment::topLeading);
    };
    return ViewThatFits(Axis::vertical, {column(true), column(false)});
}

} // namespace corvane
