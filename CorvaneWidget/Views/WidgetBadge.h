#pragma once

#include "Platform/Interface/Element.h"
#include "WidgetModel/WidgetContent.h"

namespace corvane {

/// The status as a symbol on a disc.
struct WidgetBadge {
    WidgetContent content;
    double size;

    platform::ui::Element body() const;
};

} // namespace corvane
