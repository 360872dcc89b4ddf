/*
 * Picks the layout for the widget's size, with large also serving any value outside the enum's
 * names, then fills the widget with it and attaches the content's link.
 */
#include "CorvaneWidget/Views/WidgetView.h"

#include "Platform/Interface/Views.h"

namespace corvane {

using namespace platform::ui;

Element WidgetView::body() const
{
    const auto layout = [this]() -> Element {
        switch (family) {
        case WidgetFamily::systemSmall: return SmallWidgetView{content};
        case WidgetFamily::systemMedium: return MediumWidgetView{content};
        case WidgetFamily::systemLarge: break;
        }
        return LargeWidgetView{content};
    };
    return layout() | fill(Alignment::topLeading) | widgetURL(content.link.openURL());
}

} // namespace corvane
