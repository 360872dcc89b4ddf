#pragma once

#include "Platform/Interface/Color.h"

namespace corvane {

/// The widget's colours. In its single-colour modes only their opacity tells them apart.
struct WidgetPalette {
    bool colorful = true;
    bool dark = false;

    /// For use in `body()`: what suits the view's surroundings.
    static WidgetPalette current();

    platform::ui::Color attention() const; // also what didn't finish or stalled
    platform::ui::Color badge(bool attention) const;
    platform::ui::Color bar() const;
    static platform::ui::Color attemptsUnknown();
    static platform::ui::Color notKnown();
    static platform::ui::Color rule();

    friend bool operator==(const WidgetPalette&, const WidgetPalette&) = default;
};

} // namespace corvane
