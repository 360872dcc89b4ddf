#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Font.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Shapes.h"

namespace platform::ui {

/// The colour of texts, symbols and shapes, and the font of texts and symbols, for the element and all that it holds;
/// what says its own keeps it.
Modifier foreground(Color color);
Modifier tint(Color color);
Modifier font(Font font);
Modifier font(double size, Weight weight = Weight::regular);
Modifier weight(Weight weight);

/// Behind the element, or over it, in its own size: the element alone decides how much room both take.
Modifier background(Color color);
Modifier background(Color color, Shape shape);
Modifier background(Element behind, Alignment alignment = {});
Modifier overlay(Element above, Alignment alignment = {});

/// A line inside the edge of the element's shape.
Modifier border(Color color, Shape shape, double lineWidth = 1);

/// Draws nothing outside the element's rectangle, or outside a shape of its size.
Modifier clipped();
Modifier clipped(Shape shape);

/// The element as one picture: what it holds doesn't show through.
Modifier opacity(double opacity);
/// The same, with changes that take `seconds` (at once where motion is reduced).
Modifier opacity(double opacity, double seconds);

/// Takes its room and isn't drawn, spoken or pressed.
Modifier hidden(bool isHidden = true);

/// Turned clockwise about its centre; its place in the layout stays.
Modifier rotated(double degrees);

} // namespace platform::ui
