/*
 * Puts a `Window` on top of a Qt widget, `Impl`, which turns Qt's events into the handlers in
 * `Events`. Two process-wide lists hold raw pointers: one to the widgets that follow the
 * application's environment, one to the windows whose frames are saved together. A remembered
 * frame is recalled on construction, fitted to the screen or centred by `show`, and written back
 * on closing, on destruction or by `saveWindowFrames`.
 */
#include "Platform/Interface/Desktop/Window.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/PreviewPanel.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Language/Defaults.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScreen>
#include <QWindow>

#include <algorithm>
#include <cmath>
#include <vector>

namespace platform::ui {
namespace {

/// Room for the title bar, whose height is unknown until the window is shown.
constexpr int titleBar = 40;

std::vector<SceneWidget*>& widgets()
{
    static std::vector<SceneWidget*> all;
    return all;
}

std::vector<Window*>& windows()
{
    static std::vector<Window*> all;
    return all;
}

} // namespace

void joinWindows(SceneWidget& widget)
{
    widgets().push_back(&widget);
    widget.useEnvironment(Application::shared().environment());
}

void leaveWindows(SceneWidget& widget) { std::erase(widgets(), &widget); }

void useInAllWindows(const Environment& environment)
{
    // Loops over a copy, because a widget that joins or leaves meanwhile would invalidate the
    // list's iterators.
    for (SceneWidget* widget : std::vector<SceneWidget*>(widgets()))
        widget->useEnvironment(environment);
}

void saveWindowFrames()
{
    for (const Window* window : windows())
        window->saveFrame();
}

struct Window::Impl final : SceneWidget {
    Impl(Window& owner, Options given) : SceneWidget(nullptr, Qt::Window), window(owner), options(std::move(given))
    {
        setWindowTitle(toQt(options.title));
        titleChanged = [this](const std::string& title) { setWindowTitle(toQt(title)); };
        otherKey = [this](const KeyPress& press) { return events.key && events.key(press); };
        if (options.size == Size())
            setFollowsContent(true);
        else
            resize(static_cast<int>(options.size.width), static_cast<int>(options.size.height));
        if (options.leastSize != Size())
            setMinimumSize(static_cast<int>(options.leastSize.width), static_cast<int>(options.leastSize.height));
        // Last, so that a remembered frame replaces the size set above.
        recallFrame();
    }

    std::string frameKey() const { return "Window Frame " + options.rememberedAs; }

    void recallFrame()
    {
        if (options.rememberedAs.empty())
            return;
        // "100 80 800 600" gives x, y, width and height. Parts that aren't numbers, or are 100000
        // or more either way, are dropped; then fewer than four remain and the frame is ignored,
        // as it is when nothing is stored.
        const auto frame = Defaults::standard().text(frameKey());
        std::vector<int> numbers;
        for (const std::string& part : split(frame.value_or(""), ' '))
            if (std::int64_t number = 0; parseNumber(part, number) && std::abs(number) < 100000)
                numbers.push_back(static_cast<int>(number));
        if (numbers.size() != 4)
            return;
        const QRect wanted(numbers[0], numbers[1], numbers[2], numbers[3]);
        const auto screens = QGuiApplication::screens();
        // A frame that touches no screen's work area, say after a monitor was removed, is ignored;
        // `isPlaced` stays false and `show` centres the window.
        if (std::any_of(screens.begin(), screens.end(),
                [&](const QScreen* screen) { return screen->availableGeometry().intersects(wanted); })) {
            // A window that follows its content takes only the position.
            setGeometry(options.size == Size() ? QRect(wanted.topLeft(), size()) : wanted);
            isPlaced = true;
        }
    }

    /// Makes a window that is larger than the screen's work area fit into it.
    void fitToWorkArea()
    {
        const QScreen* const at = isPlaced ? QGuiApplication::screenAt(geometry().center()) : nullptr;
        const QRect area = (at ? at : screen())->availableGeometry().adjusted(0, titleBar, 0, 0);
        // The minimum must shrink first, or Qt would hold the window at the old one. A work area
        // of 1366 by 728 leaves 1366 by 688 below the title bar, so a window 700 high becomes 688
        // high and moves to the top of that area; its width and x stay.
        setMinimumSize(minimumSize().boundedTo(area.size()));
        QRect frame = geometry();
        if (frame.width() > area.width())
            frame = {area.left(), frame.top(), area.width(), frame.height()};
        if (frame.height() > area.height())
            frame = {frame.left(), area.top(), frame.width(), area.height()};
        if (frame != geometry())
            setGeometry(frame);
    }

    // Writes nothing while the widget is hidden, so the destructor of a closed window doesn't
    // store its frame again.
    void keepFrame() const
    {
        const QRect frame = normalGeometry(); // not the maximised one
        if (!options.rememberedAs.empty() && QWidget::isVisible() && frame.isValid())
            Defaults::standard().set(
                frameKey(), concat(frame.x(), ' ', frame.y(), ' ', frame.width(), ' ', frame.height()));
    }

    void closeEvent(QCloseEvent* event) override
    {
        // Needs the widget still visible, which it is until the close event has been accepted and
        // handled.
        keepFrame();
        event->accept();
        visibilityMayHaveChanged();
        // Calls a copy, since the original is destroyed with the window if the handler deletes it.
        if (const auto closed = events.closed)
            closed(); // last: the window may be gone after it
    }

    bool event(QEvent* event) override
    {
        // A close event runs `closeEvent` in here, and the window may be gone afterwards. For that
        // type the switch must not touch a member.
        const bool result = SceneWidget::event(event);
        switch (event->type()) {
        case QEvent::WindowActivate:
            if (events.becameKey)
                events.becameKey();
            break;
        case QEvent::Show:
            // The native window exists by now. Installing the same filter at each show doesn't
            // make it run twice.
            if (windowHandle())
                windowHandle()->installEventFilter(this);
            visibilityMayHaveChanged();
            break;
        case QEvent::Hide:
        case QEvent::WindowStateChange: visibilityMayHaveChanged(); break;
        default: break;
        }
        return result;
    }

    bool eventFilter(QObject* object, QEvent* event) override
    {
        // Queued, so that the handlers run from the event loop and not in the middle of the expose
        // event; Qt drops the call if the widget is destroyed first.
        if (event->type() == QEvent::Expose)
            QMetaObject::invokeMethod(
                this, [this] { visibilityMayHaveChanged(); }, Qt::QueuedConnection);
        return SceneWidget::eventFilter(object, event);
    }

    void visibilityMayHaveChanged()
    {
        const std::pair now(window.isVisible(), window.isCovered());
        // The new state is stored before the handler runs, so a nested call with the same state
        // reports nothing.
        if (std::exchange(visibility, now) != now && events.visibilityChanged)
            events.visibilityChanged();
    }

    Window& window;
    Options options;
    Events events;
    Handler<> dismiss{[this] { QWidget::close(); }}; // one for all, so that it equals itself
    // Set once the window has a recalled or centred position; from then on `show` leaves it where
    // it is.
    bool isPlaced = false;
    // Visible and covered, as for a window not yet shown, so the first show counts as a change.
    std::pair<bool, bool> visibility{false, true};
};

// `impl_` is still null while the constructor of `Impl` runs, so nothing in there may call the
// window's methods.
Window::Window(Element content, Options options) : impl_(std::make_unique<Impl>(*this, std::move(options)))
{
    windows().push_back(this);
    // Joins before the content is set, so that the content is first shown in the application's
    // environment.
    joinWindows(*impl_);
    setContent(std::move(content));
}

Window::~Window()
{
    // First, so that nothing in the teardown calls a handler.
    impl_->events = {};
    saveFrame();
    leaveWindows(*impl_);
    std::erase(windows(), this);
    PreviewPanel::setController(*this, nullptr);
}

void Window::show()
{
    const bool isNew = !impl_->QWidget::isVisible();
    // Fits before centring, because `center` works with the final size.
    if (isNew && impl_->options.size != Size() && !impl_->isMaximized())
        impl_->fitToWorkArea();
    if (!impl_->isPlaced)
        center();
    if (isNew && impl_->options.size == Size())
        impl_->refresh();
    impl_->setWindowState(impl_->windowState() & ~Qt::WindowMinimized); // a maximised window stays so
    impl_->QWidget::show();
    // A window that was already open keeps the focus where the user left it.
    if (isNew) {
        impl_->setFocus();
        impl_->scene().refresh();
        impl_->scene().focusFirst();
    }
    windowSystem::activateForUser(*impl_);
}

void Window::close() { impl_->QWidget::close(); }

void Window::center()
{
    if (impl_->options.size == Size())
        impl_->refresh();
    const QRect area = impl_->screen()->availableGeometry();
    const QPoint corner = area.center() - impl_->rect().center();
    // Leaves room for the title bar below the centred position. In a work area 1040 high from 0, a
    // window 980 high would be centred at 30, but the lowest place is 1040 - 40 - 980 = 20. If it
    // is too tall even for that, the top edge wins and the bottom hangs over.
    const int lowest = area.bottom() + 1 - titleBar - impl_->height();
    impl_->move(std::max(area.left(), corner.x()), std::max(area.top(), std::min(corner.y(), lowest)));
    impl_->isPlaced = true;
}

void Window::saveFrame() const { impl_->keepFrame(); }

void Window::setContent(Element content)
{
    impl_->scene().show(std::move(content) | changeEnvironment([impl = impl_.get()](Environment& environment) {
        environment.dismiss = impl->dismiss;
    }));
}

// Qt counts a minimised window as visible, hence the second test.
bool Window::isVisible() const { return impl_->QWidget::isVisible() && !impl_->isMinimized(); }

bool Window::isMinimized() const { return impl_->QWidget::isVisible() && impl_->isMinimized(); }

bool Window::isCovered() const
{
    // Before the native window exists there is no exposure to ask for, and only `isVisible`
    // decides.
    return !isVisible() || (impl_->windowHandle() && !impl_->windowHandle()->isExposed());
}

bool Window::isKey() const { return impl_->isActiveWindow(); }

Window* Window::key()
{
    const auto found = std::find_if(windows().begin(), windows().end(), [](Window* window) { return window->isKey(); });
    return found == windows().end() ? nullptr : *found;
}

// Replaces the whole set: a handler left empty here is no longer called.
void Window::setEvents(Events events) { impl_->events = std::move(events); }

QWidget* Window::widget() const { return impl_.get(); }

} // namespace platform::ui
