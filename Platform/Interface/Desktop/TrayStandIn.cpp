/*
 * Shows a small always-on-top window with one button, and tells a click from a drag by
 * `isDragged_`. A press records the grip, moves past the drag threshold shift the window, and the
 * release stores its corner in the preferences, where the constructor looks for it next time.
 */
#include "Platform/Interface/Desktop/TrayStandIn.h"

#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Interface/Views.h"
#include "Platform/Language/Defaults.h"

#include <QApplication>
#include <QMouseEvent>
#include <QScreen>
#include <QWindow>

namespace platform::ui {
namespace {

constexpr int standInSide = 32;
constexpr const char* standInXKey = "Status Button X";
constexpr const char* standInYKey = "Status Button Y";

} // namespace

TrayStandIn::TrayStandIn(Handler<> clicked)
    : SceneWidget(
          nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus),
      clicked_(std::move(clicked))
{
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_AlwaysShowToolTips);
    setFixedSize(standInSide + 2 * card_.margin(), standInSide + 2 * card_.margin());
    card_.resized();
    move(initialPosition());
    joinWindows(*this);
}

TrayStandIn::~TrayStandIn() { leaveWindows(*this); }

void TrayStandIn::showIcon(Element picture, const std::string& label)
{
    const auto press = [this] {
        if (!isDragged_)
            clicked_();
    };
    scene().show(Button(std::move(picture) | frame(standInSide, standInSide), press) | plainButtons() |
                 speech({.label = label}) | tooltip(label) | padding(card_.margin()));
    // Done only while hidden, before `show`; a later change of picture leaves the window as it is.
    if (!isVisible())
        windowSystem::makeDock(*this);
    show();
}

QPoint TrayStandIn::initialPosition() const
{
    const auto x = Defaults::standard().integer(standInXKey);
    const auto y = Defaults::standard().integer(standInYKey);
    if (x && y) {
        // Only the low 16 bits count, as a signed number: 65526 is read as -10.
        const QPoint remembered(static_cast<std::int16_t>(*x), static_cast<std::int16_t>(*y));
        if (QGuiApplication::screenAt(remembered + rect().center()))
            return remembered;
    }
    // With margin m the window's side is 32 + 2m, so a corner 44 + m from the edge leaves the card
    // itself 12 away.
    const int distance = standInSide + card_.margin() + 12;
    return QGuiApplication::primaryScreen()->availableGeometry().bottomRight() - QPoint(distance, distance);
}

void TrayStandIn::paintBackground(QPainter& painter, const QRect&)
{
    card_.paint(painter, scene().environment().colorScheme);
}

void TrayStandIn::mousePressEvent(QMouseEvent* event)
{
    grip_ = event->position().toPoint();
    SceneWidget::mousePressEvent(event);
}

void TrayStandIn::mouseMoveEvent(QMouseEvent* event)
{
    // Both axes add up: 6 right and 5 down make 11. Once a drag has begun the threshold no longer
    // applies, because the window follows the pointer and the distance falls back to about zero.
    const int distance = (event->position().toPoint() - grip_).manhattanLength();
    if (!(event->buttons() & Qt::LeftButton) || (!isDragged_ && distance < QApplication::startDragDistance()))
        return SceneWidget::mouseMoveEvent(event);
    if (QGuiApplication::platformName().startsWith(QLatin1String("wayland"))) {
        windowHandle()->startSystemMove(); // only the compositor can move a window; no release follows
        return;
    }
    isDragged_ = true;
    move(event->globalPosition().toPoint() - grip_);
}

void TrayStandIn::mouseReleaseEvent(QMouseEvent* event)
{
    // Comes before `isDragged_` is cleared, so that a button press it sets off still sees the drag
    // and doesn't call `clicked_`.
    SceneWidget::mouseReleaseEvent(event);
    if (!std::exchange(isDragged_, false))
        return;
    Defaults::standard().set(standInXKey, std::int64_t{x()});
    Defaults::standard().set(standInYKey, std::int64_t{y()});
}

} // namespace platform::ui
