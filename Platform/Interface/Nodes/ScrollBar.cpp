/*
 * Works out a scroll bar's thumb from the area and the scroll position, draws it, and turns a drag
 * back into an offset. Drawing, hit testing and dragging share one calculation, so they agree on
 * where the thumb is. A drag starts with `press`, which notes where the thumb was gripped, and
 * `offsetFor` relies on that grip.
 */
#include "Platform/Interface/Nodes/ScrollBar.h"

#include "Platform/Interface/Nodes/Painting.h"

namespace platform::ui {
namespace {

constexpr double thickness = 6;
constexpr double margin = 2;
constexpr double shortest = 28;

} // namespace

Rect ScrollBar::thumb(Size area, const ScrollPosition& position) const
{
    const bool isVertical = axis_ == Axis::vertical;
    // Also keeps the divisor for `share` above zero.
    if (position.content <= position.visible + 1 || position.visible <= 0)
        return {};
    const double track = (isVertical ? area.height : area.width) - 2 * margin;
    // With an area 104 high, 100 visible of 400 and offset 150, the track is 100, the length 25 is
    // raised to 28, and the thumb starts at 2 + 72 * 0.5 = 38.
    const double length = std::clamp(track * position.visible / position.content, std::min(shortest, track), track);
    const double share = std::clamp(position.offset / (position.content - position.visible), 0.0, 1.0);
    const double start = margin + (track - length) * share;
    return isVertical ? Rect{area.width - thickness - margin, start, thickness, length}
                      : Rect{start, area.height - thickness - margin, length, thickness};
}

void ScrollBar::draw(
    Painting& painting, Point origin, Size area, const ScrollPosition& position, ColorScheme scheme) const
{
    const Rect shape = thumb(area, position).moved(origin);
    if (shape.isEmpty() || !shape.intersects(painting.exposed))
        return;
    fillRoundedRect(painting, shape, thickness / 2, Color::primary.opacity(isHeld_ ? 0.5 : 0.28).in(scheme));
}

bool ScrollBar::press(Point point, Size area, const ScrollPosition& position)
{
    const Rect shape = thumb(area, position);
    const double edge = axis_ == Axis::vertical ? area.width - point.x : area.height - point.y;
    if (shape.isEmpty() || edge > thickness + 2 * margin)
        return false;
    isHeld_ = true;
    const double length = axis_ == Axis::vertical ? shape.height : shape.width;
    // A press on the bar beside the thumb grips its middle, so the thumb centres on the pointer.
    grip_ = shape.contains(point) ? along(point) - along(shape.origin()) : length / 2;
    return true;
}

double ScrollBar::offsetFor(Point point, Size area, const ScrollPosition& position) const
{
    const Rect shape = thumb(area, position);
    const double length = axis_ == Axis::vertical ? shape.height : shape.width;
    const double track = (axis_ == Axis::vertical ? area.height : area.width) - 2 * margin - length;
    // The reverse of `thumb`, but not clamped: callers must limit the result.
    return track <= 0 ? 0 : (along(point) - grip_ - margin) / track * (position.content - position.visible);
}

} // namespace platform::ui
