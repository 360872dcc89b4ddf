#pragma once

#include "Platform/Widgets/WidgetPicture.h"

namespace platform::ui {

/// A widget's picture as it lies on the desktop, with round corners. Its areas are links and are spoken.
struct WidgetFrame {
    static constexpr double cornerRadius = 18;

    WidgetPicture picture;
    WidgetRenderingMode mode;

    Element body() const;
};

} // namespace platform::ui
