/*
 * Draws the raised, rounded surface and fits top-level windows to it. FloatingCard chooses between
 * two ways in its constructor: with a compositor, a translucent window with a margin for the
 * shadow; otherwise an opaque one cut by a mask. A margin of 0 marks the second way for resized()
 * and paint().
 */
#include "Platform/Interface/Nodes/Card.h"

#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/WindowSystem.h"

#include <QWidget>

namespace platform::ui {

void drawCard(QPainter& painter, const QRectF& card, ColorScheme scheme, int shadow)
{
    constexpr Color edge{{0, 0, 0, 0.20}, {1, 1, 1, 0.22}};
    constexpr Color shade{{0, 0, 0, 0.30}, {0, 0, 0, 0.70}};
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    // Translucent layers, fainter towards the outside, add up to a soft shadow that falls slightly downwards.
    const int drop = shadow / 4;
    // With a shadow of 12 the drop is 3 and the layers reach out from 9 down to 1. The widest
    // extends 6 above the card, 9 to the sides and 12 below, so the shadow stays within its limit.
    // A shadow of 0 skips the loop, and with it the division by zero.
    for (int reach = shadow - drop; reach > 0; --reach) {
        // For a shadow of 12 the factor grows from 0.1 / 12 in the outermost layer to 0.9 / 12 in
        // the innermost.
        painter.setBrush(toQt(shade.opacity((1.0 - reach / (shadow - drop + 1.0)) / shadow).in(scheme)));
        painter.drawRoundedRect(
            card.adjusted(-reach, drop - reach, reach, drop + reach), cardRadius + reach, cardRadius + reach);
    }
    painter.setBrush(toQt(cardColor.in(scheme)));
    painter.drawRoundedRect(card, cardRadius, cardRadius);
    painter.setBrush(Qt::NoBrush);
    painter.setPen(toQt(edge.in(scheme)));
    // Half a unit inwards, a line of width 1 lies wholly inside the card and covers whole pixels
    // instead of straddling two.
    painter.drawRoundedRect(card.adjusted(0.5, 0.5, -0.5, -0.5), cardRadius - 0.5, cardRadius - 0.5);
    painter.restore();
}

QRegion roundedRegion(const QSize& size, double radius)
{
    // Row by row, so that the four corners are alike; a region made from a polygon is lopsided.
    QRegion region(0, 0, size.width(), size.height());
    for (int row = 0; row < radius; ++row) {
        // Measured at the middle of the pixel row. For a radius of 10, row 0 gives 9.5 and a cut
        // of 10 - 3.12, rounded to 7 pixels; row 9 gives 0.5 and no cut.
        const double above = radius - row - 0.5;
        const auto cut = static_cast<int>(std::lround(radius - std::sqrt(radius * radius - above * above)));
        for (const int y : {row, size.height() - 1 - row})
            region -= QRegion(0, y, cut, 1) + QRegion(size.width() - cut, y, cut, 1);
    }
    return region;
}

FloatingCard::FloatingCard(QWidget& window) : window_(window)
{
    if (!windowSystem::hasCompositor())
        return;
    // Also the shadow size that paint() passes on, so the shadow just fits between card and window
    // edge.
    margin_ = 12;
    window.setWindowFlag(Qt::FramelessWindowHint);
    window.setWindowFlag(Qt::NoDropShadowWindowHint);
    window.setAttribute(Qt::WA_OpaquePaintEvent, false);
    window.setAttribute(Qt::WA_TranslucentBackground);
}

void FloatingCard::resized() const
{
    // The mask is made for one size, so it has to be renewed whenever the window is resized.
    if (margin_ == 0)
        window_.setMask(roundedRegion(window_.size(), cardRadius));
}

void FloatingCard::paint(QPainter& painter, ColorScheme scheme) const
{
    if (margin_ == 0)
        painter.fillRect(window_.rect(), toQt(cardColor.in(scheme)));
    drawCard(painter, window_.rect().adjusted(margin_, margin_, -margin_, -margin_), scheme, margin_);
}

} // namespace platform::ui
