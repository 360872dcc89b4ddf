#pragma once

#include "Platform/Interface/Element.h"
#include "WidgetModel/WidgetContent.h"

namespace corvane {

/// Badge, headline and subtitle of the medium and the large widget.
struct WidgetHeader {
    WidgetContent content;
    bool large;

    platform::ui::Element body() const;
};

} // namespace corvane
