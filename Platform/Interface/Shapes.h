#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Element.h"
#include "Platform/Interface/Geometry.h"

#include <functional>
#include <memory>
#include <vector>

namespace platform::ui {

/// Lines and curves, with x growing to the right and y downwards.
class Path {
public:
    Path& moveTo(Point point);
    Path& lineTo(Point point);
    Path& curveTo(Point control1, Point control2, Point end);
    Path& close();
    Path& addRect(Rect rect);
    Path& addEllipse(Rect rect);
    /// With continuous corners: the curve begins before the corner and has no sudden bend.
    Path& addRoundedRect(Rect rect, double radius);
    Path& addRoundedRect(Rect rect, double topLeft, double topRight, double bottomRight, double bottomLeft);
    /// Part of a circle, clockwise from `startDegrees` (0: three o'clock).
    Path& addArc(Point center, double radius, double startDegrees, double sweepDegrees);

    struct Step {
        enum class Kind { move, line, curve, close } kind;
        Point points[3];
        friend bool operator==(const Step&, const Step&) = default;
    };
    const std::vector<Step>& steps() const { return steps_; }
    bool isEmpty() const { return steps_.empty(); }
    friend bool operator==(const Path&, const Path&) = default;

private:
    std::vector<Step> steps_;
};

/// How a line is drawn. The dashes are lengths of line and gap in turn; a length of 0 with round caps is a dot.
struct Stroke {
    double width = 1;
    bool hasRoundCaps = false;
    std::vector<double> dashes;

    friend bool operator==(const Stroke&, const Stroke&) = default;
};

/// An outline that fills the rectangle it is given.
class Shape {
public:
    static Shape rectangle();
    static Shape roundedRectangle(double radius);
    static Shape roundedRectangle(double topLeft, double topRight, double bottomRight, double bottomLeft);
    static Shape circle();
    /// Half circles at the short sides.
    static Shape capsule();
    /// A shape with a custom path.
    static Shape custom(std::function<Path(Rect)> path);

    Path path(Rect rect) const;

    /// As elements. They take all the room offered (10 points where none is); without a colour they have the
    /// foreground's.
    Element filled() const;
    Element filled(Color color) const;
    /// The line's middle runs along the edge.
    Element stroked(Stroke stroke) const;
    Element stroked(Color color, Stroke stroke) const;
    /// The line lies inside the edge.
    Element bordered(Color color, Stroke stroke = {}) const;

    friend bool operator==(const Shape&, const Shape&) = default;

private:
    enum class Kind { rounded, circle, capsule, custom };
    Shape(Kind kind, double topLeft, double topRight, double bottomRight, double bottomLeft)
        : kind_(kind), radii_{topLeft, topRight, bottomRight, bottomLeft}
    {}

    Kind kind_;
    double radii_[4];
    std::shared_ptr<const std::function<Path(Rect)>> custom_;
};

} // namespace platform::ui
