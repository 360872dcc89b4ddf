#include "Platform/Interface/Desktop/Popover.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Interface/Sizing.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QScreen>

#include <algorithm>

namespace platform::ui {

QPoint popoverPosition(QSize size, std::optional<QRect> anchor, QRect workArea, QRect screen)
{
    constexpr int gap = 4;
    const bool hasBottomPanel = screen.bottom() - workArea.bottom() > workArea.top() - screen.top();
    const QRect icon = anchor.value_or(QRect(hasBottomPanel ? workArea.bottomRight() : workArea.topRight(), QSize()));
    const bool opensBelow = icon.top() < workArea.center().y();
    const QPoint wanted(
        icon.center().x() - size.width() / 2, opensBelow ? icon.bottom() + 1 + gap : icon.top() - gap - size.height());
    // A popover that is larger than the work area keeps its top left corner on the screen.
    const QRect room = workArea.adjusted(gap, gap, -gap, -gap);
    return {std::max(room.left(), std::min(wanted.x(), room.right() + 1 - size.width())),
        std::max(room.top(), std::min(wanted.y(), room.bottom() + 1 - size.height()))};
}

Popover::Popover(std::function<void(bool)> changed)
    : SceneWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint), changed_(std::move(changed))
{
    setFollowsContent(true);
    setAccessibleName(QGuiApplication::applicationDisplayName());
    otherKey = [this](const KeyPress& press) {
        const bool closes = press == KeyPress{Key::escape};
        if (closes)
            hide();
        return closes;
    };
    joinWindows(*this);
}

Popover::~Popover() { leaveWindows(*this); }

void Popover::open(Element content, std::optional<QRect> anchor)
{
    anchor_ = anchor;
    sinceOpened_.start();
    scene().show(std::move(content) | clipped(Shape::roundedRectangle(cardRadius)) | padding(card_.margin()) |
                 changeEnvironment([this](Environment& environment) { environment.dismiss = dismiss_; }));
    refresh();
    place();
    if (!isVisible())
        windowSystem::makePartOfDesktop(*this);
    show();
    windowSystem::activateForUser(*this);
    setFocus();
}

bool Popover::hasJustLostFocus() const
{
    constexpr int clickDuration = 400; // milliseconds from the press, which moves the focus, to the release
    return sinceFocusLost_.isValid() && !sinceFocusLost_.hasExpired(clickDuration);
}

/// A Wayland compositor may put the popover far from the icon. Where the focus follows the pointer, the windows that
/// the pointer crosses on its way there take the focus, and that must not close the popover.
bool Popover::mayPointerBeOnItsWay() const
{
    constexpr int travelTime = 1500; // milliseconds
    return windowSystem::isWayland() && sinceOpened_.isValid() && !sinceOpened_.hasExpired(travelTime);
}

void Popover::place()
{
    const QScreen* screen = anchor_ ? QGuiApplication::screenAt(anchor_->center()) : nullptr;
    if (!screen)
        screen = QGuiApplication::primaryScreen();
    const int margin = card_.margin();
    const QSize card = size().shrunkBy({margin, margin, margin, margin});
    move(popoverPosition(card, anchor_, screen->availableGeometry(), screen->geometry()) - QPoint(margin, margin));
}

bool Popover::event(QEvent* event)
{
    const bool result = SceneWidget::event(event);
    if (event->type() == QEvent::Enter) {
        sinceOpened_.invalidate();
    } else if (event->type() == QEvent::WindowDeactivate && isVisible() && !mayPointerBeOnItsWay()) {
        sinceFocusLost_.start();
        hide();
    } else if (event->type() == QEvent::Show && !event->spontaneous()) {
        changed_(true);
    } else if (event->type() == QEvent::Hide && !event->spontaneous()) {
        scene().show({}); // ends the content's tasks and timers
        changed_(false);
    }
    return result;
}

void Popover::paintBackground(QPainter& painter, const QRect&)
{
    card_.paint(painter, scene().environment().colorScheme);
}

void Popover::resizeEvent(QResizeEvent* event)
{
    SceneWidget::resizeEvent(event);
    card_.resized();
    place(); // over a bottom panel it grows upwards
}

void Popover::mousePressEvent(QMouseEvent* event)
{
    const int margin = card_.margin();
    if (rect().marginsRemoved({margin, margin, margin, margin}).contains(event->position().toPoint()))
        SceneWidget::mousePressEvent(event);
    else
        hide(); // the shadow counts as outside
}

} // namespace platform::ui
