/*
 * Supplies the widget's colours for full-colour, single-colour, light and dark surroundings.
 * `current` reads the environment once, and the other members follow from its two flags or are
 * plain opacities of the primary colour.
 */
#include "CorvaneWidget/Views/WidgetPalette.h"

#include "Platform/Interface/Environment.h"
#include "Platform/Widgets/Widget.h"

namespace corvane {

using namespace platform::ui;

WidgetPalette WidgetPalette::current()
{
    return {environment()[widgetRenderingMode] == WidgetRenderingMode::fullColor,
        environment().colorScheme == ColorScheme::dark};
}

Color WidgetPalette::attention() const
{
    // Single-colour modes come first here and in the methods below, so `dark` matters in full
    // colour alone.
    if (!colorful)
        return Color::primary;
    return dark ? Color(0.95, 0.64, 0.31) : Color(0.7, 0.36, 0);
}

Color WidgetPalette::badge(bool attention) const
{
    if (!colorful)
        return Color::primary.opacity(attention ? 0.12 : 0.1);
    if (!attention)
        return Color::primary.opacity(dark ? 0.1 : 0.07);
    return dark ? Color(0.95, 0.64, 0.31, 0.18) : Color(0.973, 0.902, 0.824);
}

Color WidgetPalette::bar() const
{
    if (!colorful)
        return Color::primary.opacity(0.45);
    return dark ? Color(0.3, 0.55, 0.96) : Color(0.04, 0.39, 0.84);
}

// This and the two below don't depend on the flags, so they can be used without a palette.
Color WidgetPalette::attemptsUnknown() { return Color::primary.opacity(0.45); }

Color WidgetPalette::notKnown() { return Color::primary.opacity(0.26); }

Color WidgetPalette::rule() { return Color::primary.opacity(0.16); }

} // namespace corvane
