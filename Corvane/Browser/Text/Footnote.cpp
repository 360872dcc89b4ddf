/*
 * Builds a footnote as one text element, passed in turn through the font, colour and height
 * modifiers.
 */
#include "Corvane/Browser/Text/Footnote.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Text.h"

namespace corvane {

namespace ui = platform::ui;

ui::Element footnote(std::string text)
{
    return ui::Text(std::move(text)) | ui::font(11) | ui::foreground(ui::Color::secondary) | ui::idealHeight();
}

} // namespace corvane
