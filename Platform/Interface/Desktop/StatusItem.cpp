/*
 * Puts the program's icon where the desktop has room for it and opens a popover from it.
 * `showIcon` chooses the way and removes the tray icon or button that it replaces; it runs at
 * construction, for a new icon, when the notifier reports a change, and from a timer. Clicks
 * arrive in `toggle`, which closes a visible popover or goes on to `open`, where the anchor is
 * settled and the content made afresh.
 */
#include "Platform/Interface/Desktop/StatusItem.h"

#include "Platform/Interface/Desktop/Application.h"
#include "Platform/Interface/Desktop/Popover.h"
#include "Platform/Interface/Desktop/StatusNotifier.h"
#include "Platform/Interface/Desktop/TrayStandIn.h"
#include "Platform/Interface/Nodes/NativeMenu.h"
#include "Platform/Interface/Nodes/TextBlock.h"
#include "Platform/Interface/Nodes/WindowSystem.h"
#include "Platform/Interface/Sizing.h"

#include <QCursor>
#include <QGuiApplication>
#include <QPainter>
#include <QScreen>
#include <QSystemTrayIcon>
#include <QTimer>

namespace platform::ui {
namespace {

constexpr double iconSide = 18;

/// The icon on `side` pixels: light, with a dark outline, so that it reads on a bar of any colour.
QPixmap outlinedIcon(const StatusItem::Icon& icon, int side)
{
    constexpr double outline = 1; // points
    Environment environment = Application::shared().environment();
    environment.colorScheme = ColorScheme::dark;
    // The 18 points and an outline of 1 on either side fill the picture: 22 pixels give 22 / 20 =
    // 1.1 pixels to a point.
    environment.scale = side / (iconSide + 2 * outline);

    QImage glyph(side, side, QImage::Format_ARGB32_Premultiplied);
    glyph.fill(Qt::transparent);
    {
        // The inner block ends this painter before `glyph` is used as a source below.
        QPainter painter(&glyph);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.scale(environment.scale, environment.scale);
        painter.translate(outline, outline);
        Drawing drawing(painter, environment);
        icon.draw(drawing, {iconSide, iconSide});
    }

    QImage picture(side, side, QImage::Format_ARGB32_Premultiplied);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    // At least one pixel, or small icons would lose their outline: 16 pixels give a scale of 0.8,
    // which would round down to 0. At 64 pixels it is 3.
    const int reach = std::max(1, static_cast<int>(outline * environment.scale));
    // Nine copies, shifted in every direction, add up to the glyph's shape widened by `reach`.
    for (const int x : {-reach, 0, reach})
        for (const int y : {-reach, 0, reach})
            painter.drawImage(x, y, glyph);
    // SourceIn keeps the shape's opacity and replaces its colour, which turns the copies into a
    // dark shadow. The mode must go back to SourceOver before the glyph itself is drawn on top.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(picture.rect(), QColor(0, 0, 0, 170));
    painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
    painter.drawImage(0, 0, glyph);
    painter.drawImage(0, 0, glyph); // twice: the text colour is translucent, and the outline would dim it
    painter.end();
    return QPixmap::fromImage(picture);
}

QIcon trayIcon(const StatusItem::Icon& icon)
{
    QIcon all;
    for (const int side : {16, 22, 24, 32, 44, 64})
        all.addPixmap(outlinedIcon(icon, side));
    return all;
}

} // namespace

/// The icon is shown in one of three ways, the first that the desktop offers: as a status notifier, in an XEmbed tray,
/// or as a floating button. Trays come and go, so the choice is made again whenever that may have happened.
struct StatusItem::Impl {
    Impl(Icon givenIcon, std::function<Element()> givenContent)
        : icon(std::move(givenIcon)), content(std::move(givenContent))
    {
        embeddingCheck.setTimerType(Qt::VeryCoarseTimer);
        embeddingCheck.setInterval(3000);
        // Acts only if the presence of a tray no longer matches what is shown, so most ticks do
        // nothing.
        QObject::connect(&embeddingCheck, &QTimer::timeout, [this] {
            if (QSystemTrayIcon::isSystemTrayAvailable() != (embedded != nullptr))
                showIcon();
        });
        showIcon();
    }

    void showIcon()
    {
        const QIcon picture = trayIcon(icon);
        // The notifier gets the picture even while it isn't shown, so that a tray that turns up
        // later finds the current one.
        notifier.setIcon(picture, toQt(icon.label));
        if (notifier.isShown()) {
            embeddingCheck.stop();
            embedded.reset();
            standIn.reset();
            return;
        }
        embeddingCheck.start(); // the toolkit doesn't announce an XEmbed tray
        if (QSystemTrayIcon::isSystemTrayAvailable())
            showEmbedded(picture);
        else
            showStandIn();
    }

    void showEmbedded(const QIcon& picture)
    {
        standIn.reset();
        // An existing tray icon is kept and only gets the new picture; its click is thus connected
        // once.
        if (!embedded) {
            embedded = std::make_unique<QSystemTrayIcon>();
            QObject::connect(embedded.get(), &QSystemTrayIcon::activated, [this] { toggle(std::nullopt); });
        }
        embedded->setIcon(picture);
        embedded->setToolTip(plainTooltip(icon.label));
        embedded->show();
    }

    void showStandIn()
    {
        embedded.reset();
        if (!standIn)
            standIn = std::make_unique<TrayStandIn>([this] { toggle(std::nullopt); });
        standIn->showIcon(Canvas(icon.draw) | frame(iconSide, iconSide), icon.label);
    }

    /// A status notifier learns its place only from a click.
    static std::optional<QRect> placeOfClick(QPoint reported)
    {
        // Wayland doesn't tell a program where the pointer is, so there the tray's report has to
        // do. Elsewhere the pointer is still at the icon.
        if (!windowSystem::isWayland())
            return QRect(QCursor::pos(), QSize(1, 1));
        if (reported.isNull())
            return std::nullopt;
        // The report is in device pixels, the popover's place in Qt's scaled ones: at a ratio of
        // 2, (3000, 20) becomes (1500, 10).
        return QRect(reported / QGuiApplication::primaryScreen()->devicePixelRatio(), QSize(1, 1));
    }

    // A click on the icon can take the focus from the popover and so hide it before the click
    // arrives here. Without the second check, that click would open it again at once.
    void toggle(std::optional<QRect> clickedPlace)
    {
        if (popover.isVisible())
            popover.hide();
        else if (!popover.hasJustLostFocus())
            open(clickedPlace);
    }

    // The real place of a tray icon or button beats the one passed in. With a notifier neither
    // exists, and the click's place stays, or none.
    void open(std::optional<QRect> anchor)
    {
        if (embedded && embedded->geometry().isValid())
            anchor = embedded->geometry();
        else if (standIn)
            anchor = standIn->geometry();
        popover.open(content(), anchor);
    }

    Icon icon;
    std::function<Element()> content;
    std::function<void(bool)> opened;
    // Declared before the notifier, tray icon and button, whose clicks use it, so it is destroyed
    // after them; and after `opened`, which its callback reads.
    Popover popover{[this](bool isOpen) {
        if (opened)
            opened(isOpen);
    }};
    StatusNotifier notifier{{.clicked = [this](QPoint point) { toggle(placeOfClick(point)); },
        .chosen = [this] { open(std::nullopt); },
        .trayChanged = [this] { showIcon(); }}};
    std::unique_ptr<QSystemTrayIcon> embedded;
    std::unique_ptr<TrayStandIn> standIn;
    QTimer embeddingCheck;
};

StatusItem::StatusItem(Icon icon, std::function<Element()> content)
    : impl_(std::make_unique<Impl>(std::move(icon), std::move(content)))
{}

// The popover is destroyed with `impl_`, and a closing at that point must not call back into an
// owner that may be half destroyed.
StatusItem::~StatusItem() { impl_->opened = nullptr; }

void StatusItem::setIcon(Icon icon)
{
    impl_->icon = std::move(icon);
    impl_->showIcon();
}

void StatusItem::open() { impl_->open(std::nullopt); }

void StatusItem::close() { impl_->popover.hide(); }

bool StatusItem::isOpen() const { return impl_->popover.isVisible(); }

void StatusItem::setOpened(std::function<void(bool isOpen)> changed) { impl_->opened = std::move(changed); }

} // namespace platform::ui
