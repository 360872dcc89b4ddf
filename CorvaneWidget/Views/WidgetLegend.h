#pragma once

#include "CorvaneWidget/Views/WidgetPalette.h"
#include "Platform/Interface/Element.h"
#include "WidgetModel/WidgetStrip.h"

#include <string>

namespace corvane {

/// Explains the symbols that the strip's days have.
struct WidgetLegend {
    WidgetStrip strip;
    WidgetPalette palette;

    platform::ui::Element body() const;
};

/// What is said where a strip would stand.
struct WidgetStripNote {
    std::string note;

    platform::ui::Element body() const;
};

} // namespace corvane
