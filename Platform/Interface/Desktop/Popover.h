#pragma once

#include "Platform/Interface/Nodes/Card.h"
#include "Platform/Interface/Nodes/SceneWidget.h"

#include <QElapsedTimer>

#include <functional>
#include <optional>

namespace platform::ui {

/// Where a popover of `size` goes inside the work area: centred on `anchor`, on the side of it that has more room. With
/// no anchor, it goes into the right-hand corner next to the panel, whose place shows in how `workArea` differs from
/// `screen`.
QPoint popoverPosition(QSize size, std::optional<QRect> anchor, QRect workArea, QRect screen);

/// The status item's window. It is a frameless tool window that hides when it loses the focus, not a `Qt::Popup`:
/// popups are missing from the accessibility tree, and under Xwayland they don't see clicks on other programs.
class Popover final : public SceneWidget {
public:
    /// `changed` is called when the popover has opened or closed.
    explicit Popover(std::function<void(bool isOpen)> changed);
    ~Popover() override;

    /// `anchor` is the icon's place on the screen, if it is known. The content is released when the popover closes.
    void open(Element content, std::optional<QRect> anchor);
    /// Whether it lost the focus a moment ago. A click on the icon then is the click that has closed it.
    bool hasJustLostFocus() const;

protected:
    bool event(QEvent* event) override;
    void paintBackground(QPainter& painter, const QRect& exposed) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    bool mayPointerBeOnItsWay() const;
    void place();

    FloatingCard card_{*this};
    std::function<void(bool)> changed_;
    const Handler<> dismiss_{[this] { hide(); }};
    std::optional<QRect> anchor_;
    QElapsedTimer sinceOpened_; // until the pointer has entered
    QElapsedTimer sinceFocusLost_;
};

} // namespace platform::ui
