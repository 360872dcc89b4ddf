/*
 * Provides the button styles and the modifiers that select them. A style is a function from a
 * ButtonLook to an element; it is kept in the environment and run by ButtonNode whenever the look
 * changes. The bordered and prominent styles share bordered(), and the built-in styles are each
 * created once, through sharedStyle().
 */
#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Nodes/ButtonNode.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Text.h"

namespace platform::ui {
namespace {

/// Sizes of a bordered button, by control size.
struct Measures {
    // The initialisers below follow this order: a small button has 11 point text, is at least 20
    // high, has 9 of padding on either side and corners of radius 5.
    double fontSize, height, side, radius;

    static Measures of(ControlSize size)
    {
        switch (size) {
        case ControlSize::small: return {11, 20, 9, 5};
        case ControlSize::large: return {13, 30, 16, 7};
        case ControlSize::regular: break;
        }
        return {13, 24, 12, 6};
    }
};

// Each colour has a light and a dark variant; the dark faces are translucent white, so what lies
// behind shines through.
constexpr Color face{{1, 1, 1}, {1, 1, 1, 0.17}};
constexpr Color pressedFace{{0.90, 0.90, 0.91}, {1, 1, 1, 0.28}};
constexpr Color edge{{0, 0, 0, 0.17}, {1, 1, 1, 0.06}};

Element bordered(const ButtonLook& look, bool isProminent)
{
    const Environment& around = environment();
    const Measures sizes = Measures::of(around.controlSize);
    const Shape shape = Shape::roundedRectangle(sizes.radius);
    Element label = look.label | font(sizes.fontSize, isProminent ? Weight::medium : Weight::regular) | lineLimit(1) |
                    padding({.horizontal = sizes.side}) | frame({.minHeight = sizes.height});
    // A disabled prominent button falls through to the ordinary look, so it shows no tint. Each
    // background goes behind all that precedes it, so the tint is at the very back and the pressed
    // shade darkens it from above.
    if (isProminent && look.isEnabled)
        return label | foreground(Color::white) |
               background(look.isPressed ? Color(0, 0, 0, 0.18) : Color::clear, shape) | background(around.tint, shape);
    return label | foreground(look.isEnabled ? Color::primary : Color::tertiary) |
           background(look.isPressed   ? pressedFace
                      : look.isEnabled ? face
                                       : face.opacity(0.5),
               shape) |
           border(look.isEnabled ? edge : edge.opacity(0.6), shape);
}

Color faded(Color color, const ButtonLook& look)
{
    // A disabled button ignores the given colour altogether; a pressed one keeps it at 0.6
    // opacity.
    return look.isEnabled ? color.opacity(look.isPressed ? 0.6 : 1) : Color::tertiary;
}

/// A handler that is made inside a `body()` keeps that view alive, which a static one would do for ever.
ButtonStyle sharedStyle(Element (*draw)(const ButtonLook&))
{
    // Has to be in scope while the function pointer is converted to a ButtonStyle, which happens
    // in the return statement before this object is destroyed.
    const detail::CurrentView noView(nullptr);
    return draw;
}

} // namespace

ButtonStyle borderedStyle()
{
    static const ButtonStyle style = sharedStyle([](const ButtonLook& look) { return bordered(look, look.isDefault); });
    return style;
}

Modifier buttonStyle(ButtonStyle style)
{
    return changeEnvironment([=](Environment& environment) { environment.buttonStyle = style; });
}

Modifier plainButtons()
{
    static const ButtonStyle style = sharedStyle([](const ButtonLook& look) {
        // The normal state returns the label unchanged; opacity is 0.7 while pressed and 0.4 when
        // disabled.
        return look.isEnabled && !look.isPressed ? look.label : look.label | opacity(look.isEnabled ? 0.7 : 0.4);
    });
    return buttonStyle(style);
}

Modifier borderlessButtons()
{
    static const ButtonStyle style =
        sharedStyle([](const ButtonLook& look) { return look.label | foreground(faded(environment().tint, look)); });
    return buttonStyle(style);
}

Modifier linkButtons() { return borderlessButtons(); }

Modifier prominentButtons()
{
    static const ButtonStyle style = sharedStyle([](const ButtonLook& look) { return bordered(look, true); });
    return buttonStyle(style);
}

Modifier controlSize(ControlSize size)
{
    return changeEnvironment([=](Environment& environment) { environment.controlSize = size; });
}

} // namespace platform::ui
