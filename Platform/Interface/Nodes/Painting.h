/*
 * Turns the interface's own geometry, colours, paths, fonts and strokes into their Qt counterparts
 * and declares the fill helpers that nodes draw with. Lengths are snapped by the painting's scale
 * before filling, so one logical unit may span several pixels.
 */
#pragma once

#include "Platform/Interface/Color.h"
#include "Platform/Interface/Font.h"
#include "Platform/Interface/Geometry.h"
#include "Platform/Interface/Nodes/Node.h"
#include "Platform/Interface/Shapes.h"

#include <QColor>
#include <QFont>
#include <QPainter>
#include <QPainterPath>
#include <QPen>
#include <QRectF>

#include <cmath>

namespace platform::ui {

inline QRectF toQt(const Rect& rect) { return {rect.x, rect.y, rect.width, rect.height}; }
inline QPointF toQt(Point point) { return {point.x, point.y}; }
inline QColor toQt(const RGBA& color)
{
    return QColor::fromRgbF(static_cast<float>(color.red), static_cast<float>(color.green),
        static_cast<float>(color.blue), static_cast<float>(color.opacity));
}
QPainterPath toQt(const Path& path);
QFont toQt(const Font& font);
QPen penFor(const RGBA& color, const Stroke& stroke);

/// Moved onto whole pixels, so that edges are sharp.
inline double snapped(double length, double scale) { return std::floor(length * scale + 0.5) / scale; }
inline Point snapped(Point point, double scale) { return {snapped(point.x, scale), snapped(point.y, scale)}; }
// Both edges are snapped and the size is what lies between, so rectangles that touch still touch
// afterwards. At scale 1, x 0.4 with width 1.2 ends at 1.6 and becomes x 0, width 2.
inline Rect snapped(const Rect& rect, double scale)
{
    const double x = snapped(rect.x, scale);
    const double y = snapped(rect.y, scale);
    return {x, y, snapped(rect.maxX(), scale) - x, snapped(rect.maxY(), scale) - y};
}

void fillRect(Painting& painting, const Rect& rect, const RGBA& color);
void fillRoundedRect(Painting& painting, const Rect& rect, double radius, const RGBA& color);

} // namespace platform::ui
