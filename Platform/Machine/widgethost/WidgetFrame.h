#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Widgets/WidgetPicture.h"

namespace widgethost {

/// A widget's picture as it lies on the desktop, with round corners. Its areas can be clicked and are spoken.
struct WidgetFrame {
    platform::ui::WidgetPicture picture;
    platform::ui::WidgetRenderingMode mode;

    platform::ui::Element body() const;
};

} // namespace widgethost
