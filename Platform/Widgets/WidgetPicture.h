#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Interface/Image.h"
#include "Platform/Widgets/Widget.h"

#include <optional>
#include <string>
#include <vector>

namespace platform::ui {

/// How a widget is to be drawn.
struct WidgetLook {
    WidgetFamily family = WidgetFamily::systemSmall;
    WidgetRenderingMode mode = WidgetRenderingMode::fullColor;
    ColorScheme colorScheme = ColorScheme::light;
    double scale = 1;
    Time now;
};

/// A widget as it looks at one moment, with what a click opens and what a screen reader says.
struct WidgetPicture {
    struct Area {
        Rect frame;
        std::string label;
        std::string url; // empty: the widget's
    };

    ImageData image;
    std::string url;
    std::vector<Area> areas;
    std::optional<double> changesAfter; // seconds; set if a text has a live duration
};

/// Requires a Qt application object (see `needToolkit`).
WidgetPicture drawWidget(const Element& content, const WidgetLook& look);

} // namespace platform::ui
