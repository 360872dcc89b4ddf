#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Widgets/Widget.h"
#include "WidgetModel/WidgetContent.h"

namespace corvane {

/// The widget in one of its sizes. Each offers several arrangements, from the richest to the barest, and the first one
/// that fits is shown.
struct WidgetView {
    WidgetContent content;
    platform::ui::WidgetFamily family;

    platform::ui::Element body() const;
};

struct SmallWidgetView {
    WidgetContent content;

    platform::ui::Element body() const;
};

struct MediumWidgetView {
    WidgetContent content;

    platform::ui::Element body() const;
};

struct LargeWidgetView {
    WidgetContent content;

    platform::ui::Element body() const;
};

} // namespace corvane
