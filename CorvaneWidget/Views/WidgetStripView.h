#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Shapes.h"
#include "WidgetModel/WidgetStrip.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One column a day: a bar for the backups that completed and marks above it for what went wrong, or hatching where
/// nothing is known.
struct WidgetStripView {
    std::vector<WidgetDay> days;
    std::vector<std::string> labels; // below the columns
    double height;                   // of the bars, at least
    std::optional<double> maxHeight; // nothing: `height`
    double gap;

    platform::ui::Element body() const;

    enum class Mark { ring, stall, dotted };
    /// The marks that fit a column of this width, the most important first.
    static std::vector<Mark> marks(const WidgetDay& day, double width);
};

/// Lines that rise to the right, `spacing` apart. They reach beyond the rectangle.
struct WidgetHatch {
    double spacing;

    platform::ui::Path path(platform::ui::Rect rect) const;
    platform::ui::Element stroked(platform::ui::Color color, double lineWidth) const;
};

/// A circle of round dots.
struct WidgetDottedRing {
    platform::ui::Color color;
    double lineWidth;

    platform::ui::Element body() const;
};

} // namespace corvane
