#pragma once

#include "Platform/Interface/Nodes/Card.h"
#include "Platform/Interface/Nodes/SceneWidget.h"

namespace platform::ui {

/// A small floating button that takes the tray icon's place on a desktop without a tray. It is on every workspace and
/// starts in the bottom right corner, clear of the title bars of maximised windows. The user can drag it elsewhere, and
/// that place is remembered.
class TrayStandIn final : public SceneWidget {
public:
    explicit TrayStandIn(Handler<> clicked);
    ~TrayStandIn() override;

    /// Shows the button, with this picture.
    void showIcon(Element picture, const std::string& label);

protected:
    void paintBackground(QPainter& painter, const QRect& exposed) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QPoint initialPosition() const;

    FloatingCard card_{*this};
    Handler<> clicked_;
    QPoint grip_; // where the mouse button went down, in the widget
    bool isDragged_ = false;
};

} // namespace platform::ui
