#include "CorvaneWidget/Timeline/QuillmereWidget.h"

#include "CorvaneWidget/Timeline/WidgetLanguage.h"
#include "CorvaneWidget/Views/WidgetView.h"
#include "WidgetModel/WidgetShared.h"

namespace corvane {

using namespace platform::ui;

Element WidgetEntryView::body() const
{
    return WidgetView{entry.content, environment()[widgetFamily]} | containerBackground(Color::controlBackground);
}

WidgetConfiguration QuillmereWidget::body() const
{
    return {
        .kind = WidgetShared::widgetKind(),
        // tr: Name of the widget in the widget gallery: the application's name.
        .displayName = localized({"Quillmere"}),
        // tr: Description of the widget in the widget gallery.
        .description = localized({"Whether your Mac is backed up, and what isn’t yet."}),
        .supportedFamilies = {WidgetFamily::systemSmall, WidgetFamily::systemMedium, WidgetFamily::systemLarge},
        .answer = WidgetConfiguration::from(
            SnapshotProvider(), [](const SnapshotEntry& entry) { return WidgetEntryView{entry}; }),
    };
}

} // namespace corvane
