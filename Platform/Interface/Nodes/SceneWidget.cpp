/*
 * Joins a scene to Qt in both directions: widget events become pointer, key and menu calls in the
 * scene's coordinates, and what the scene asks of its host becomes timers, partial updates and
 * native menus. Two single-shot timers drive it, one gathering requests into a single refresh and
 * one delivering the next animation tick. The environment is held twice, as it was handed in and
 * as a copy inside the scene with this widget's scale, so that it can be applied again when the
 * screen changes.
 */
#include "Platform/Interface/Nodes/SceneWidget.h"

#include "Platform/Interface/Desktop/MainMenu.h"
#include "Platform/Interface/Desktop/Opening.h"
#include "Platform/Interface/Nodes/Accessible.h"
#include "Platform/Interface/Nodes/MenuShortcuts.h"
#include "Platform/Interface/Nodes/NativeMenu.h"
#include "Platform/Interface/Nodes/Painting.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/ToolkitLook.h"

#include <QHelpEvent>
#include <QKeyEvent>
#include <QMenu>
#include <QMouseEvent>
#include <QPaintEvent>
#include <QPainter>
#include <QToolTip>
#include <QWheelEvent>

#include <cmath>

namespace platform::ui {
namespace {

Point pointOf(const QPointF& point) { return {point.x(), point.y()}; }

Qt::CursorShape shapeOf(Node::Pointer pointer)
{
    switch (pointer) {
    case Node::Pointer::hand: return Qt::PointingHandCursor;
    case Node::Pointer::text: return Qt::IBeamCursor;
    case Node::Pointer::columns: return Qt::SplitHCursor;
    // There is no default label, so a compiler that checks enum switches can point out a pointer
    // kind that is not mapped here.
    case Node::Pointer::arrow: break;
    }
    return Qt::ArrowCursor;
}

} // namespace

SceneWidget::SceneWidget(QWidget* parent, Qt::WindowFlags flags) : QWidget(parent, flags)
{
    // Without tracking, Qt sends moves only while a button is held, and neither hovering nor the
    // cursor would follow the pointer.
    setMouseTracking(true);
    setFocusPolicy(Qt::StrongFocus);
    // Qt no longer clears the exposed area before painting, so `paintBackground` has to cover all
    // of it, in overrides too.
    setAttribute(Qt::WA_OpaquePaintEvent);
    refreshTimer_.setSingleShot(true);
    // Fires once the waiting events are handled. Starting it again while it runs only restarts it,
    // so many requests end in one refresh.
    refreshTimer_.setInterval(0);
    connect(&refreshTimer_, &QTimer::timeout, this, [this] { refresh(); });
    tickTimer_.setSingleShot(true);
    tickTimer_.setTimerType(Qt::PreciseTimer);
    connect(&tickTimer_, &QTimer::timeout, this, [this] { scene_.tick(scene_.now()); });
}

SceneWidget::~SceneWidget() = default;

// Taking the environment by value matters: `event` passes `shared_` itself, which is then assigned
// from the copy.
void SceneWidget::useEnvironment(Environment environment)
{
    shared_ = std::move(environment);
    Environment own = shared_;
    own.scale = devicePixelRatioF();
    scene_.setEnvironment(std::move(own));
}

// The scene goes first, because the ideal size is only meaningful once its tree is up to date.
void SceneWidget::refresh()
{
    scene_.refresh();
    accessibilityChanged(*this);
    if (!followsContent_)
        return;
    const Size ideal = scene_.idealSize();
    // Rounded up so that the content is not cut off: 120.2 by 48 becomes 121 by 48.
    const QSize wanted(static_cast<int>(std::ceil(ideal.width)), static_cast<int>(std::ceil(ideal.height)));
    // The minimum is compared as well, because a widget that merely happens to have the right size
    // has not been fixed to it yet.
    if (wanted != size() || wanted != minimumSize())
        setFixedSize(wanted);
}

void SceneWidget::refreshSoon() { refreshTimer_.start(); }

// Grows the area outward to whole pixels and cuts it to the widget: from 10.4 to 20.2 becomes from
// 10 to 21, a width of 11. An area wholly outside asks for no update.
void SceneWidget::repaint(Rect rect)
{
    const double left = std::max(0.0, std::floor(rect.x));
    const double top = std::max(0.0, std::floor(rect.y));
    const double right = std::min<double>(width(), std::ceil(rect.maxX()));
    const double bottom = std::min<double>(height(), std::ceil(rect.maxY()));
    if (left < right && top < bottom)
        update(static_cast<int>(left), static_cast<int>(top), static_cast<int>(right - left),
            static_cast<int>(bottom - top));
}

// A hidden widget starts no timer; the Show event makes up for it. Rounding up keeps the timer
// from being set short of the due time: 0.0161 seconds become 17 milliseconds.
void SceneWidget::tickAfter(double seconds)
{
    if (isVisible())
        tickTimer_.start(static_cast<int>(std::ceil(seconds * 1000)));
}

// The qualified name reaches the free function; a plain `openURL` would find this method and call
// itself without end.
void SceneWidget::openURL(const std::string& url) { ui::openURL(url); }

void SceneWidget::showMenu(const MenuItems& items, Rect area)
{
    // An area from y 10 with height 20 opens the menu at 33, leaving a gap of 3, while an empty
    // area at y 10 opens it at exactly 10.
    const QPoint corner(static_cast<int>(area.x), static_cast<int>(area.maxY() + (area.isEmpty() ? 0 : 3)));
    popUpMenu(makeNativeMenu(items, this), mapToGlobal(corner), scene_.environment().colorScheme);
}

void SceneWidget::setTitle(const std::string& title)
{
    // Calling an empty std::function throws, so the owner may leave this unset.
    if (titleChanged)
        titleChanged(title);
}

void SceneWidget::focusMoved()
{
    // Takes Qt's focus only in the active window, and only if no child widget is Qt's focus widget
    // here, so a native field is not robbed of its typing.
    if (!hasFocus() && scene_.focus() && isActiveWindow() && !QWidget::focusWidget())
        setFocus();
    refreshSoon(); // tells screen readers
}

bool SceneWidget::event(QEvent* event)
{
    if (event->type() == QEvent::ToolTip) {
        const auto* help = static_cast<QHelpEvent*>(event);
        const std::string text = scene_.tooltip(pointOf(help->pos()));
        if (text.empty())
            QToolTip::hideText();
        else // names of files and disks are part of it: never markup
            QToolTip::showText(help->globalPos(), plainTooltip(text), this);
        // The tooltip event ends here, whereas the events below are only noted and still go on to
        // QWidget, which calls the handlers for them.
        return true;
    }
    if (event->type() == QEvent::Show)
        tickTimer_.start(0); // nothing moved while the window was hidden
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
        refreshSoon(); // tells screen readers which element has the focus
    // The new screen may have another pixel ratio, which `useEnvironment` reads afresh.
    if (event->type() == QEvent::ScreenChangeInternal)
        useEnvironment(shared_);
    return QWidget::event(event);
}

void SceneWidget::paintBackground(QPainter& painter, const QRect& exposed)
{
    painter.fillRect(exposed, platform::ui::toQt(Color::windowBackground.in(scene_.environment().colorScheme)));
}

void SceneWidget::paintEvent(QPaintEvent* event)
{
    QPainter painter(this);
    const QRect exposed = event->rect();
    paintBackground(painter, exposed);
    scene_.paint(painter, {static_cast<double>(exposed.x()), static_cast<double>(exposed.y()),
                              static_cast<double>(exposed.width()), static_cast<double>(exposed.height())});
}

void SceneWidget::resizeEvent(QResizeEvent*)
{
    scene_.offer({static_cast<double>(width()), static_cast<double>(height())});
    // Calls the scene's refresh and not the widget's, which may set a fixed size and so lead back
    // here.
    scene_.refresh();
}

void SceneWidget::mouseMoveEvent(QMouseEvent* event)
{
    const Point position = pointOf(event->position());
    scene_.pointerMoved(position);
    // The cursor keeps its shape while a button is down, so it does not flicker as a drag crosses
    // other elements.
    if (!event->buttons())
        setCursor(shapeOf(scene_.pointer(position)));
}

void SceneWidget::press(QMouseEvent* event, int clicks)
{
    if (event->button() != Qt::LeftButton)
        return;
    const Point position = pointOf(event->position());
    // A Control click opens the context menu where there is one; elsewhere it counts as an
    // ordinary click.
    if (!event->modifiers().testFlag(Qt::ControlModifier) || !showContextMenu(position))
        scene_.pointerDown(position, clicks);
}

void SceneWidget::mousePressEvent(QMouseEvent* event) { press(event, 1); }

// Qt sends this in place of the second press, so the scene sees a press with 1 click and then one
// with 2.
void SceneWidget::mouseDoubleClickEvent(QMouseEvent* event) { press(event, 2); }

void SceneWidget::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        scene_.pointerUp(pointOf(event->position()));
}

void SceneWidget::leaveEvent(QEvent*) { scene_.pointerLeft(); }

void SceneWidget::wheelEvent(QWheelEvent* event)
{
    // A usual wheel step is 120 in Qt's angle units and so scrolls by 60. Devices that report
    // pixels are followed exactly instead.
    constexpr double pointsPerStep = 60.0 / 120;
    Point by = pointOf(event->pixelDelta());
    if (event->pixelDelta().isNull())
        by = {event->angleDelta().x() * pointsPerStep, event->angleDelta().y() * pointsPerStep};
    if (event->modifiers() & Qt::ShiftModifier)
        std::swap(by.x, by.y);
    // Qt's deltas are negative when the wheel turns towards the user, while scroll offsets grow
    // towards the end, hence the change of sign. An event that the scene does not use is left to
    // the parent widget.
    event->setAccepted(scene_.scroll(pointOf(event->position()), {-by.x, -by.y}));
}

void SceneWidget::contextMenuEvent(QContextMenuEvent* event)
{
    if (event->reason() == QContextMenuEvent::Keyboard)
        showFocusMenu();
    else
        showContextMenu(pointOf(event->pos()));
}

bool SceneWidget::showContextMenu(Point position)
{
    const MenuItems items = scene_.contextMenu(position);
    // The area without a size makes `showMenu` open the menu at the point itself.
    if (!items.empty())
        showMenu(items, {position.x, position.y, 0, 0});
    return !items.empty();
}

void SceneWidget::showFocusMenu()
{
    if (const auto [items, area] = scene_.focusMenu(); !items.empty())
        showMenu(items, area);
}

void SceneWidget::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_F10 && event->modifiers() == Qt::ShiftModifier)
        return showFocusMenu(); // the toolkit reports only the menu key by itself
    const KeyPress press = keyPressOf(*event);
    // The first taker wins: the scene, then the owner's handler, then the main menu, which is
    // asked only when the command key is down. A key that none of them takes goes on to the parent
    // widget.
    event->setAccepted(
        scene_.keyDown(press) || (otherKey && otherKey(press)) || (press.command && runShortcut(mainMenu(), press)));
}

// QWidget calls this for Tab before `keyPressEvent`. Returning false, when no element has the
// focus, lets the key go on to that handler.
bool SceneWidget::focusNextPrevChild(bool next)
{
    scene_.moveFocus(next);
    return scene_.focus() != nullptr;
}

KeyPress keyPressOf(const QKeyEvent& event)
{
    const auto key = [&]() -> Key {
        switch (event.key()) {
        case Qt::Key_Return:
        case Qt::Key_Enter: return Key::enter;
        case Qt::Key_Escape: return Key::escape;
        case Qt::Key_Space: return Key::space;
        case Qt::Key_Tab:
        // Qt reports Shift+Tab as a key of its own; the shift flag in the result still tells the
        // two apart.
        case Qt::Key_Backtab: return Key::tab;
        case Qt::Key_Left: return Key::left;
        case Qt::Key_Right: return Key::right;
        case Qt::Key_Up: return Key::up;
        case Qt::Key_Down: return Key::down;
        case Qt::Key_Home: return Key::home;
        case Qt::Key_End: return Key::end;
        case Qt::Key_PageUp: return Key::pageUp;
        case Qt::Key_PageDown: return Key::pageDown;
        case Qt::Key_Backspace: return Key::deleteBackward;
        case Qt::Key_Delete: return Key::deleteForward;
        default: break;
        }
        // Qt's codes below 0x1000000 are characters, with letters in upper case. Using the code
        // gives "c" for Ctrl+C, where the event's text would be a control character.
        const bool isCharacter = event.key() > 0 && event.key() < 0x1000000;
        return {isCharacter ? QString(QChar(event.key())).toLower().toStdString() : event.text().toStdString()};
    }();
    const auto modifiers = event.modifiers();
    return {key, modifiers.testFlag(Qt::ControlModifier), modifiers.testFlag(Qt::ShiftModifier),
        modifiers.testFlag(Qt::AltModifier)};
}

} // namespace platform::ui
