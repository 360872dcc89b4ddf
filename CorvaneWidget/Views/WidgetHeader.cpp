/*
 * Puts the badge beside the headline and subtitle and links the whole to the health page. The
 * medium and large widgets share it, and `large` changes just the sizes of badge and headline.
 */
#include "CorvaneWidget/Views/WidgetHeader.h"

#include "CorvaneWidget/Views/WidgetBadge.h"
#include "CorvaneWidget/Views/WidgetEnvironment.h"
#include "CorvaneWidget/Views/WidgetLines.h"
#include "CorvaneWidget/Views/WidgetTexts.h"
#include "Platform/Interface/Views.h"

namespace corvane {

using namespace platform::ui;

Element WidgetHeader::body() const
{
    // The wide subtitle is preferred where there is one, since these widgets have more room in a
    // row than the small one.
    const auto& subtitle = content.wideSubtitle ? content.wideSubtitle : content.subtitle;
    // One label replaces the separate texts, with its elapsed time frozen if `widgetFrozenNow` is
    // set.
    const Speech spoken{
        .label = elapsedText(content.accessibilityLabel, content.elapsed, environment()[widgetFrozenNow]),
        .children = Speech::Children::ignored,
    };
    // Badge size plus this spacing, 40 or 36, is repeated as `belowHeadline` in the large and
    // medium views, so change them together.
    return WidgetLinked{WidgetLink::health, HStack({.alignment = Vertical::top, .spacing = 10},
                                                {
                                                    WidgetBadge{content, large ? 30.0 : 26.0},
                                                    VStack({.alignment = Horizontal::leading, .spacing = 1},
                                                        {
                                                            WidgetHeadline{content, large ? 16.0 : 15.0},
                                                            when(subtitle,
                                                                [&](const WidgetText& text) {
                                                                    return WidgetSubtitle{text, content.elapsed, 11};
                                                                }),
                                                        }) |
                                                        padding({.top = 2}) | speech(spoken),
                                                })};
}

} // namespace corvane
