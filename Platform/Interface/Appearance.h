#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Font.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Shapes.h"

namespace platform::ui {

/// The colour of texts, symbols and shapes, and the font of texts and symbols, inherited by the element's descendants
/// unless they set their own.
Modifier foreground(Color color);
Modifier tint(Color color);
Modifier font(Font font);
Modifier font(double size, Weight weight = Weight::regular);
Modifier weight(Weight weight);

/// Draws behind or over the element, at the element's size. Only the element affects the layout.
Modifier background(Color color);
Modifier background(Color color, Shape shape);
Modifier background(Element behind, Alignment alignment = {});
Modifier overlay(Element above, Alignment alignment = {});

/// A line inside the edge of the element's shape.
Modifier border(Color color, Shape shape, double lineWidth = 1);

/// Draws nothing outside the element's rectangle, or outside a shape of its size.
Modifier clipped();
Modifier clipped(Shape shape);

/// Group opacity: the element is composited as one layer, so overlapping children don't show through each other.
Modifier opacity(double opacity);
/// Animated over `seconds` (immediate where motion is reduced).
Modifier opacity(double opacity, double seconds);

/// Keeps its place in the layout, but is not drawn, spoken or hit.
Modifier hidden(bool isHidden = true);

/// Turned clockwise about its centre; its place in the layout stays.
Modifier rotated(double degrees);

} // namespace platform::ui
