/*
 * Draws a rounded bar in three layers, a faint fill, hatching clipped to the outline and a border,
 * all fainter when dashed.
 */
#include "Corvane/Browser/Glance/GhostBar.h"

#include "Platform/Interface/Views.h"

using namespace platform::ui;

namespace corvane {

namespace {

constexpr double hatchSpacing = 3.5;

/// Lines that rise at 45 degrees and cover the rectangle.
Path hatch(Rect rect)
{
    Path path;
    // Starts one height to the left so that the top left corner is hatched too: a rectangle 10
    // wide and 4 high at x 0 gets lines from -4, -0.5, 3 and 6.5.
    for (double x = rect.x - rect.height; x < rect.maxX(); x += hatchSpacing)
        path.moveTo({x, rect.maxY()}).lineTo({x + rect.height, rect.y});
    return path;
}

} // namespace

Element GhostBar::body() const
{
    const Shape shape = Shape::roundedRectangle(1.5);
    return ZStack({
        shape.filled(color.opacity(dashed ? 0.06 : 0.12)),
        Shape::custom(hatch).stroked(color.opacity(dashed ? 0.45 : 0.6), {}) | clipped(shape),
        shape.bordered(
            color.opacity(dashed ? 0.6 : 0.85), {.dashes = dashed ? std::vector{2.0, 1.5} : std::vector<double>()}),
    });
}

} // namespace corvane
