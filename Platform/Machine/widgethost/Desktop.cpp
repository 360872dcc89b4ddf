#include "Platform/Machine/widgethost/Desktop.h"

#include "Platform/Foundation/Log.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/LayerTexts.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/Card.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Interface/Views.h"
#include "Platform/Services/WidgetCenter.h"
#include "Platform/Widgets/HostedWidget.h"
#include "Platform/Widgets/WidgetFrame.h"

#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QSocketNotifier>

#include <algorithm>
#include <map>

namespace widgethost {

using namespace platform;
using namespace platform::ui;

namespace {

struct WidgetOnDesktop {
    std::shared_ptr<HostedWidget> widget;
    Handler<> close;

    Element body() const
    {
        constexpr double pale = 0.35; // a placeholder tells nothing true
        const auto look = std::pair(environment().colorScheme, environment().scale);
        const Size size = widgetSize(widget->look().family);
        return WidgetFrame{widget->picture, widget->look().mode} | opacity(widget->isPlaceholder ? pale : 1) |
               frame(size.width, size.height) |
               onChange(
                   look, [this](const auto& now) { widget->draw(now.first, now.second); }, First::included) |
               contextMenu([this] {
                   // tr: The only item of a desktop widget's context menu: takes this widget off the desktop.
                   return MenuItems{{.title = localized("Close Widget"), .action = close}};
               });
    }
};

/// A frameless window that belongs to the desktop: below all others, on every workspace, and in no task bar.
class DesktopWindow final : public SceneWidget {
public:
    DesktopWindow(const std::shared_ptr<HostedWidget>& widget, Handler<> close)
        : SceneWidget(
              nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnBottomHint | Qt::WindowDoesNotAcceptFocus)
    {
        setAttribute(Qt::WA_ShowWithoutActivating);
        const Size size = widgetSize(widget->look().family);
        setFixedSize(static_cast<int>(size.width), static_cast<int>(size.height));
        if (windowSystem::hasCompositor()) {
            setAttribute(Qt::WA_OpaquePaintEvent, false);
            setAttribute(Qt::WA_TranslucentBackground);
        } else {
            setMask(roundedRegion(this->size(), WidgetFrame::cornerRadius));
        }
        joinWindows(*this);
        scene().show(WidgetOnDesktop{widget, std::move(close)});
    }
    ~DesktopWindow() override { leaveWindows(*this); }

protected:
    /// Some window managers keep a dock among the ordinary windows even if it asks to stay below, and raise it when it
    /// appears or is clicked.
    bool event(QEvent* event) override
    {
        if (event->type() == QEvent::Show || event->type() == QEvent::MouseButtonRelease)
            QMetaObject::invokeMethod(this, &QWidget::lower, Qt::QueuedConnection);
        return SceneWidget::event(event);
    }

    void paintBackground(QPainter& painter, const QRect& exposed) override
    {
        if (!testAttribute(Qt::WA_TranslucentBackground))
            SceneWidget::paintBackground(painter, exposed);
    }
};

/// In rows from the top left corner of the screen, as wide as the widest widget needs with a small one beside it.
class Rows {
public:
    QPoint placeFor(const QSize& size)
    {
        constexpr int gap = 16;
        constexpr int width = 560;
        const QPoint corner = QGuiApplication::primaryScreen()->availableGeometry().topLeft() + QPoint(gap, gap);
        if (x_ > 0 && x_ + size.width() > width) {
            x_ = 0;
            y_ += rowHeight_ + gap;
            rowHeight_ = 0;
        }
        const QPoint place = corner + QPoint(x_, y_);
        x_ += size.width() + gap;
        rowHeight_ = std::max(rowHeight_, size.height());
        return place;
    }

private:
    int x_ = 0;
    int y_ = 0;
    int rowHeight_ = 0;
};

/// Every widget of the program in all its sizes; none where the program doesn't work.
void addWidgets(const std::string& path, WidgetRenderingMode mode, std::vector<std::shared_ptr<HostedWidget>>& widgets)
{
    try {
        const auto program = std::make_shared<WidgetProgram>(path);
        for (const WidgetDescription& widget : program->process().widgets())
            for (const WidgetFamily family : widget.supportedFamilies)
                widgets.push_back(
                    std::make_shared<HostedWidget>(program, widget.kind, WidgetLook{.family = family, .mode = mode}));
    } catch (const std::exception& error) {
        Log("widgets").error("no widgets of ", Private{path}, ": ", Private{error.what()});
    }
}

} // namespace

int showOnDesktop(int count, char** arguments, WidgetRenderingMode mode)
{
    const widgetCenter::Requests requests;
    Application application(count, arguments, "Widgets");
    std::vector<std::shared_ptr<HostedWidget>> widgets;
    for (const std::string& program : installedWidgetPrograms())
        addWidgets(program, mode, widgets);

    std::map<std::shared_ptr<HostedWidget>, DesktopWindow> windows;
    Rows rows;
    for (const auto& widget : std::exchange(widgets, {})) {
        const auto close = [&, widget] {
            windows.erase(widget);
            if (windows.empty())
                application.quit();
        };
        DesktopWindow& window = windows.try_emplace(widget, widget, close).first->second;
        window.move(rows.placeFor(window.size()));
        windowSystem::makeDock(window);
        window.show();
    }

    QSocketNotifier notifier(requests.descriptor(), QSocketNotifier::Read);
    QObject::connect(&notifier, &QSocketNotifier::activated, [&] {
        while (const auto kind = requests.next())
            for (const auto& [widget, window] : windows)
                if (widget->kind() == *kind)
                    widget->reload();
    });
    return application.run();
}

} // namespace widgethost
