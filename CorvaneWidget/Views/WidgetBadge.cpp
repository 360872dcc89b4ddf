/*
 * Draws the status symbol on a round disc. The badge kind picks the symbol, while
 * `content.attention` separately decides weight, colours and accent.
 */
#include "CorvaneWidget/Views/WidgetBadge.h"

#include "CorvaneWidget/Views/WidgetPalette.h"
#include "Platform/Interface/Views.h"
#include "Platform/Widgets/Widget.h"

namespace corvane {

using namespace platform::ui;

namespace {

const char* symbolFor(WidgetContent::Badge badge, bool colorful)
{
    switch (badge) {
    case WidgetContent::Badge::protected_: return "checkmark.shield";
    case WidgetContent::Badge::inProgress: return "arrow.triangle.2.circlepath";
    // The filled triangle makes up for the missing warning colour in single-colour modes.
    case WidgetContent::Badge::attention:
        return colorful ? "exclamationmark.triangle" : "exclamationmark.triangle.fill";
    case WidgetContent::Badge::unknown: return "questionmark";
    case WidgetContent::Badge::notRunning: return "moon";
    // Leaves the switch for the clock below, which also serves as the function's final return.
    case WidgetContent::Badge::stale: break;
    }
    return "clock";
}

} // namespace

Element WidgetBadge::body() const
{
    const WidgetPalette palette = WidgetPalette::current();
    // The symbol scales with the disc: 26 gives a font size of 14.56. It isn't spoken, as the
    // label of the texts beside it tells the status.
    return Symbol(symbolFor(content.badge, palette.colorful)) |
           font(0.56 * size, content.attention ? Weight::semibold : Weight::medium) |
           foreground(content.attention ? palette.attention() : Color::primary.opacity(0.8)) | frame(size, size) |
           background(palette.badge(content.attention), Shape::circle()) | widgetAccentable(content.attention) |
           unspoken();
}

} // namespace corvane
