#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

#include <optional>

namespace platform::ui {

Modifier padding(double everySide);
Modifier padding(Edges edges);

/// A frame offers its element its own size and places it by `alignment`. A fixed size holds in its direction; else the
/// frame takes what it is offered, kept between least and greatest, and where these are missing the element's own size.
/// The ideal size applies when the parent leaves the direction open.
struct Frame {
    std::optional<double> width;
    std::optional<double> height;
    std::optional<double> minWidth;
    std::optional<double> idealWidth;
    std::optional<double> maxWidth;
    std::optional<double> minHeight;
    std::optional<double> idealHeight;
    std::optional<double> maxHeight;
    Alignment alignment;

    friend bool operator==(const Frame&, const Frame&) = default;
};
Modifier frame(Frame frame);
Modifier frame(double width, double height, Alignment alignment = {});

/// All the width offered (`maxWidth = infinity`), or all the room.
Modifier fillWidth(Horizontal alignment = Horizontal::center);
Modifier fill(Alignment alignment = {});

/// The size that the element would like best, whatever is offered: a text is neither wrapped nor cut. `idealHeight`
/// leaves the width as offered: the text wraps and is never cut short.
Modifier idealSize();
Modifier idealWidth();
Modifier idealHeight();

/// The element's priority for room in a stack; the default is 0.
Modifier layoutPriority(double priority);

/// Draws it elsewhere; its place in the layout stays.
Modifier offset(double x, double y);

/// Overrides the element's baseline for baseline alignment: 0 is its top, 1 its bottom.
Modifier baselineAt(double fractionOfHeight);

/// Tells the element's size when it is first shown and whenever it changes.
Modifier onSize(Handler<void(Size)> changed);

} // namespace platform::ui
