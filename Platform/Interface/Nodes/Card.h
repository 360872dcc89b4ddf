#pragma once

#include "Platform/Interface/Color.h"

#include <QRectF>
#include <QRegion>

class QPainter;
class QWidget;

/// The rounded, raised surface of sheets, menus and the popover.
namespace platform::ui {

inline constexpr double cardRadius = 10;
inline constexpr Color cardColor{{0.975, 0.975, 0.98}, {0.185, 0.185, 0.20}};

/// Draws the surface and its edge, and a shadow that reaches `shadow` points beyond `card`.
void drawCard(QPainter& painter, const QRectF& card, ColorScheme scheme, int shadow);

/// A window mask with round corners, for desktops without a compositor.
QRegion roundedRegion(const QSize& size, double radius);

/// Makes a frameless top-level window look like a card. With a compositor the window is translucent and has a margin
/// for the shadow; without one it has no shadow, and its corners are cut off by a mask.
class FloatingCard {
public:
    /// Before the window is first shown.
    explicit FloatingCard(QWidget& window);

    /// The room between the window's edge and the card.
    int margin() const { return margin_; }
    /// From the window's resize and paint events.
    void resized() const;
    void paint(QPainter& painter, ColorScheme scheme) const;

private:
    QWidget& window_;
    int margin_ = 0;
};

} // namespace platform::ui
