/*
 * Builds a popover line as a button: `popoverLinkLabel` lays out its content, `popoverLinkStyle`
 * adds the background that answers the pointer, and `body` adds the action and the spoken texts.
 */
#include "Corvane/Popover/PopoverLink.h"

#include "Corvane/Shell/AttentionColors.h"
#include "Platform/Interface/Views.h"
#include "Sources/Base/UILanguage.h"

using namespace platform::ui;

namespace corvane {
namespace {

Element popoverLinkStyle(const ButtonLook& look)
{
    // Pressed is tested first, as a pressed line is usually hovered, too.
    const double strength = look.isPressed ? 0.1 : look.isHovered ? 0.05 : 0;
    return look.label | background(Color::primary.opacity(strength), Shape::roundedRectangle(6));
}

Element popoverLinkLabel(const PopoverLink::Model& link)
{
    // Attention wins over `accentSymbol`: symbol and text then share the attention color.
    const Color textColor = link.attention ? CorvaneAttention : Color::secondary;
    const Color symbolColor = link.accentSymbol && !link.attention ? Color::accent : textColor;
    // The text starts 8 + 32 + 12 = 52 points in; with the 8 that `popoverLinkRows` adds, it lines
    // up with the 60 of `DestinationList`.
    return HStack({.alignment = Vertical::firstTextBaseline, .spacing = 0},
               {
                   Symbol(link.symbol) | font(11) | foreground(symbolColor) | frame({.width = 32}),
                   Text(link.text) | font(11, link.attention ? Weight::medium : Weight::regular) |
                       foreground(textColor) | lineLimit(2) | idealHeight() | padding({.leading = 12}),
                   Spacer(8),
                   Symbol("chevron.right") | font(9, Weight::semibold) | foreground(Color::tertiary),
               }) |
           padding({.horizontal = 8, .vertical = 4});
}

} // namespace

Element PopoverLink::body() const
{
    // tr: VoiceOver label of an orange popover line. %@: the line's text.
    const std::string label =
        link.attention ? UILanguage::localized({"Warning: %@", link.accessibility}) : link.accessibility;
    return Button(popoverLinkLabel(link), action) | buttonStyle(popoverLinkStyle) |
           speech({.label = label, .hint = link.hint}) | tooltip(link.help);
}

} // namespace corvane
