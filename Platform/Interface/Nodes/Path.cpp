/*
 * Records drawing steps for lines, curves and common shapes, to be replayed later by whoever draws
 * the path. Each method appends to the same list and returns the path, so calls can be chained.
 * The closed shapes run in the same direction, right along the top edge and then down, so under a
 * winding fill overlapping ones join and cut no holes.
 */
#include "Platform/Interface/Shapes.h"

#include <cmath>
#include <numbers>

namespace platform::ui {
namespace {

/// How far a continuous corner reaches, and where its control points lie, as shares of the radius and of that reach.
constexpr double cornerReach = 1.25;
constexpr double cornerControl = 0.32;
// Counted from the corner, not from the end of the arc: 1 - 4/3 * tan(22.5°) = 1 - 0.5522848.
constexpr double circleControl = 0.4477152;

struct Corner {
    double reach;
    double control; // distance of the control points from the corner

    // The radius is limited to half the side and the reach never exceeds it, so two corners on one
    // side cannot overlap. Radius 8 with half side 20 has room: reach 10, control 3.2. With half
    // side 9 the reach of 10 does not fit, so it becomes a circular corner with reach 8 and
    // control about 3.58.
    Corner(double radius, double halfSide)
    {
        radius = std::min(radius, halfSide);
        const bool hasRoom = radius * cornerReach <= halfSide;
        reach = hasRoom ? radius * cornerReach : radius;
        control = reach * (hasRoom ? cornerControl : circleControl);
    }
};

} // namespace

Path& Path::moveTo(Point point)
{
    steps_.push_back({Step::Kind::move, {point}});
    return *this;
}

Path& Path::lineTo(Point point)
{
    steps_.push_back({Step::Kind::line, {point}});
    return *this;
}

Path& Path::curveTo(Point control1, Point control2, Point end)
{
    steps_.push_back({Step::Kind::curve, {control1, control2, end}});
    return *this;
}

Path& Path::close()
{
    steps_.push_back({Step::Kind::close, {}});
    return *this;
}

Path& Path::addRect(Rect rect)
{
    return moveTo({rect.x, rect.y})
        .lineTo({rect.maxX(), rect.y})
        .lineTo({rect.maxX(), rect.maxY()})
        .lineTo({rect.x, rect.maxY()})
        .close();
}

// Four quarter curves, starting at the top. The offsets count from the sides of the box: at width
// 100, dx is about 22.4, so that control point lies 27.6 from the middle.
Path& Path::addEllipse(Rect rect)
{
    const double dx = rect.width / 2 * circleControl;
    const double dy = rect.height / 2 * circleControl;
    const Point middle = rect.center();
    return moveTo({middle.x, rect.y})
        .curveTo({rect.maxX() - dx, rect.y}, {rect.maxX(), rect.y + dy}, {rect.maxX(), middle.y})
        .curveTo({rect.maxX(), rect.maxY() - dy}, {rect.maxX() - dx, rect.maxY()}, {middle.x, rect.maxY()})
        .curveTo({rect.x + dx, rect.maxY()}, {rect.x, rect.maxY() - dy}, {rect.x, middle.y})
        .curveTo({rect.x, rect.y + dy}, {rect.x + dx, rect.y}, {middle.x, rect.y})
        .close();
}

Path& Path::addRoundedRect(Rect rect, double radius) { return addRoundedRect(rect, radius, radius, radius, radius); }

Path& Path::addRoundedRect(Rect rect, double topLeft, double topRight, double bottomRight, double bottomLeft)
{
    // The shorter side limits all four corners. A large radius therefore gives a shape with
    // half-circle ends.
    const double half = std::min(rect.width, rect.height) / 2;
    const Corner a(topLeft, half);
    const Corner b(topRight, half);
    const Corner c(bottomRight, half);
    const Corner d(bottomLeft, half);
    return moveTo({rect.x + a.reach, rect.y})
        .lineTo({rect.maxX() - b.reach, rect.y})
        .curveTo({rect.maxX() - b.control, rect.y}, {rect.maxX(), rect.y + b.control}, {rect.maxX(), rect.y + b.reach})
        .lineTo({rect.maxX(), rect.maxY() - c.reach})
        .curveTo({rect.maxX(), rect.maxY() - c.control}, {rect.maxX() - c.control, rect.maxY()},
            {rect.maxX() - c.reach, rect.maxY()})
        .lineTo({rect.x + d.reach, rect.maxY()})
        .curveTo({rect.x + d.control, rect.maxY()}, {rect.x, rect.maxY() - d.control}, {rect.x, rect.maxY() - d.reach})
        .lineTo({rect.x, rect.y + a.reach})
        .curveTo({rect.x, rect.y + a.control}, {rect.x + a.control, rect.y}, {rect.x + a.reach, rect.y})
        .close();
}

// Angles grow from the x axis towards positive y, and a negative sweep runs the other way, as part
// and reach take its sign. The arc is left open.
Path& Path::addArc(Point center, double radius, double startDegrees, double sweepDegrees)
{
    // One curve follows a circle closely up to a quarter turn. A sweep of 270 gives 3 parts, 100
    // gives 2 of 50 each, and 0 still gives one, which avoids dividing by zero.
    const int parts = std::max(1, static_cast<int>(std::ceil(std::abs(sweepDegrees) / 90)));
    const double part = sweepDegrees / parts * std::numbers::pi / 180;
    // The length of the control arms along the tangents. For a quarter turn with radius 10 it is
    // about 5.52.
    const double reach = 4.0 / 3 * std::tan(part / 4) * radius;
    double angle = startDegrees * std::numbers::pi / 180;
    const auto at = [&](double direction) {
        return Point{center.x + radius * std::cos(direction), center.y + radius * std::sin(direction)};
    };
    const Point start = at(angle);
    // An open outline is joined to the arc by a line; after a close, or in an empty path, the arc
    // starts an outline of its own.
    steps_.empty() || steps_.back().kind == Step::Kind::close ? moveTo(start) : lineTo(start);
    for (int index = 0; index < parts; ++index, angle += part) {
        const Point from = at(angle);
        const Point to = at(angle + part);
        curveTo({from.x - reach * std::sin(angle), from.y + reach * std::cos(angle)},
            {to.x + reach * std::sin(angle + part), to.y - reach * std::cos(angle + part)}, to);
    }
    return *this;
}

} // namespace platform::ui
