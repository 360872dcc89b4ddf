/*
 * Draws the menu-bar icon in three layers whose order matters: the quill with the water, then a
 * cleared ring, then the attention dot. Shapes are given in a square of `side` points with y
 * growing downwards, and shifted by one common origin.
 */
#include "Corvane/Popover/MenuBarIcon.h"

#include "Corvane/Shell/AttentionColors.h"

using namespace platform::ui;

namespace corvane {
namespace {

constexpr double attentionDotSide = 6;

void drawQuill(Drawing& drawing, Point origin)
{
    const auto at = [&](double x, double y) { return origin + Point{x, y}; };
    const Stroke line{.width = 1.5, .hasRoundCaps = true};

    Path vane;
    vane.moveTo(at(16.5, 1))
        .curveTo(at(10, 1), at(4.6, 4.6), at(5, 11.6))
        .curveTo(at(8.2, 11.8), at(10.6, 10.9), at(12.3, 9.2))
        .lineTo(at(10.6, 8.2))
        .lineTo(at(13.7, 7.5))
        .curveTo(at(15, 5.7), at(15.8, 3.5), at(16.5, 1))
        .close();
    drawing.fill(vane, Color::primary);
    drawing.stroke(Path().moveTo(at(6.4, 9.8)).lineTo(at(3.2, 14)), Color::primary, line);

    Path water;
    water.moveTo(at(1.5, 16.2))
        .curveTo(at(3.5, 17.4), at(4.8, 16.9), at(6.3, 16.1))
        .curveTo(at(8, 15.2), at(9.6, 15.2), at(11.3, 16.1))
        .curveTo(at(13, 17), at(14.6, 17), at(16.5, 15.9));
    drawing.stroke(water, Color::primary, line);
}

} // namespace

void MenuBarIcon::draw(Drawing& drawing, Size size, bool dot)
{
    const Point origin{(size.width - side) / 2, (size.height - side) / 2};
    drawQuill(drawing, origin);
    if (!dot)
        return;
    // In a size of 24 × 22 the origin is (3, 2), so the dot's square moves from (12, 12) to (15,
    // 14).
    const Rect place =
        Rect{side - attentionDotSide, side - attentionDotSide, attentionDotSide, attentionDotSide}.moved(origin);
    // The negative inset widens the erased circle from 6 to 8 points; erasing after the fill would
    // remove the dot itself.
    drawing.erase(Path().addEllipse(place.inset(-1)));
    drawing.fill(Path().addEllipse(place), CorvaneAttention);
}

} // namespace corvane
