#include "Platform/Interface/Desktop/StatusItem.h"

#include "Platform/Interface/Appearance.h"
#include "Platform/Interface/Buttons.h"
#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/WindowList.h"
#include "Platform/Interface/Nodes/NativeMenu.h"
#include "Platform/Interface/Nodes/SceneWidget.h"
#include "Platform/Interface/Sizing.h"
#include "Platform/Interface/Speech.h"

#include <QCursor>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScreen>
#include <QSystemTrayIcon>

#include <algorithm>

namespace platform::ui {
namespace {

constexpr double iconSide = 18;

QIcon draw(const StatusItem::Icon& icon, Environment environment)
{
    QIcon all;
    for (const int scale : {1, 2, 3}) {
        QPixmap pixmap(static_cast<int>(iconSide) * scale, static_cast<int>(iconSide) * scale);
        pixmap.setDevicePixelRatio(scale);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        painter.setRenderHint(QPainter::Antialiasing);
        environment.scale = scale;
        Drawing drawing(painter, environment);
        icon.draw(drawing, {iconSide, iconSide});
        painter.end();
        all.addPixmap(pixmap);
    }
    return all;
}

/// The window below the icon.
class Popover final : public SceneWidget {
public:
    Popover(std::function<void(bool)> changed, std::function<void()> recolored)
        : SceneWidget(nullptr, Qt::Popup | Qt::FramelessWindowHint),
          changed_(std::move(changed)),
          recolored_(std::move(recolored))
    {
        setFollowsContent(true);
        otherKey = [this](const KeyPress& press) {
            const bool closes = press == KeyPress{Key::escape};
            if (closes)
                hide();
            return closes;
        };
    }

    void useEnvironment(Environment environment) override
    {
        SceneWidget::useEnvironment(std::move(environment));
        recolored_();
    }

protected:
    void mousePressEvent(QMouseEvent* event) override
    {
        if (rect().contains(event->position().toPoint()))
            return SceneWidget::mousePressEvent(event);
        setAttribute(Qt::WA_NoMouseReplay); // a click on the icon would open it again
        hide();
    }
    void showEvent(QShowEvent* event) override
    {
        SceneWidget::showEvent(event);
        changed_(true);
    }
    void hideEvent(QHideEvent* event) override
    {
        SceneWidget::hideEvent(event);
        changed_(false);
    }

private:
    std::function<void(bool)> changed_;
    std::function<void()> recolored_;
};

} // namespace

struct StatusItem::Impl {
    Icon icon;
    std::function<Element()> content;
    std::function<void(bool)> opened;
    std::unique_ptr<QSystemTrayIcon> tray;
    std::unique_ptr<SceneWidget> button; // where there is no tray
    Popover popover{[this](bool isOpen) { changed(isOpen); }, [this] { drawIcon(); }};
    Handler<> dismiss{[this] { popover.hide(); }};

    void changed(bool isOpen)
    {
        if (!isOpen)
            popover.scene().show({}); // what the content does ends with it
        if (opened)
            opened(isOpen);
    }

    void drawIcon()
    {
        const Environment& environment = Application::shared().environment();
        if (tray) {
            tray->setIcon(draw(icon, environment));
            tray->setToolTip(plainTooltip(icon.label));
        }
        if (button) {
            const Element picture = Canvas([this](Drawing& drawing, Size size) { icon.draw(drawing, size); }) |
                                    frame(iconSide, iconSide) | padding(6);
            button->scene().show(Button(picture, [this] { open(); }) | plainButtons() | speech({.label = icon.label}) |
                                 border(Color::separator, Shape::rectangle()));
        }
    }

    QPoint place() const
    {
        const QRect icon_ = tray && tray->geometry().isValid() ? tray->geometry()
                            : button                           ? button->geometry()
                                                               : QRect(QCursor::pos(), QSize(1, 1));
        const QScreen* screen = QGuiApplication::screenAt(icon_.center());
        const QRect area = (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry();
        const QSize size = popover.size();
        const bool isBelow = icon_.center().y() < area.center().y();
        const int x = std::clamp(icon_.center().x() - size.width() / 2, area.left() + 4,
            std::max(area.left() + 4, area.right() - size.width() - 4));
        const int y = isBelow ? std::max(icon_.bottom() + 4, area.top() + 4)
                              : std::min(icon_.top(), area.bottom()) - size.height() - 4;
        return {x, y};
    }

    void open()
    {
        popover.scene().show(
            content() | border(Color::separator, Shape::rectangle()) |
            ui::changeEnvironment([this](Environment& environment) { environment.dismiss = dismiss; }));
        const Size ideal = popover.scene().idealSize();
        popover.setFixedSize(static_cast<int>(std::ceil(ideal.width)), static_cast<int>(std::ceil(ideal.height)));
        popover.move(place());
        popover.show();
        popover.setFocus();
    }
};

StatusItem::StatusItem(Icon icon, std::function<Element()> content) : impl_(std::make_unique<Impl>())
{
    impl_->icon = std::move(icon);
    impl_->content = std::move(content);
    joinWindows(impl_->popover);
    if (QSystemTrayIcon::isSystemTrayAvailable()) {
        impl_->tray = std::make_unique<QSystemTrayIcon>();
        QObject::connect(impl_->tray.get(), &QSystemTrayIcon::activated, impl_->tray.get(),
            [impl = impl_.get()](QSystemTrayIcon::ActivationReason) {
                impl->popover.isVisible() ? impl->popover.hide() : impl->open();
            });
    } else {
        impl_->button = std::make_unique<SceneWidget>(
            nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus);
        impl_->button->setFollowsContent(true);
        joinWindows(*impl_->button);
    }
    impl_->drawIcon();
    if (impl_->tray)
        impl_->tray->show();
    if (impl_->button) {
        const Size size = impl_->button->scene().idealSize();
        const QRect area = QGuiApplication::primaryScreen()->availableGeometry();
        impl_->button->move(area.right() - static_cast<int>(size.width) - 12, area.top() + 12);
        impl_->button->show();
    }
}

StatusItem::~StatusItem()
{
    impl_->opened = nullptr;
    leaveWindows(impl_->popover);
    if (impl_->button)
        leaveWindows(*impl_->button);
}

void StatusItem::setIcon(Icon icon)
{
    impl_->icon = std::move(icon);
    impl_->drawIcon();
}

void StatusItem::open() { impl_->open(); }

void StatusItem::close() { impl_->popover.hide(); }

bool StatusItem::isOpen() const { return impl_->popover.isVisible(); }

void StatusItem::setOpened(std::function<void(bool isOpen)> changed) { impl_->opened = std::move(changed); }

} // namespace platform::ui
