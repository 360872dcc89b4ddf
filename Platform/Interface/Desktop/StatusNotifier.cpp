/*
 * Publishes the icon on the session bus as a status notifier, which the desktop's tray reads and
 * draws by itself. The constructor puts the item, its menu and a bus name in place, then follows
 * the tray's watcher service: when one appears, the item registers with it, and each change of its
 * owner is reported through `trayChanged`. `setIcon` stores the picture and label and signals that
 * they are new; a tray then fetches them through `handleMessage`. Clicks come in by the same way
 * and go to `clicked`.
 */
#include "Platform/Interface/Desktop/StatusNotifier.h"

#include "Platform/Interface/Desktop/NotifierMenu.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMetaType>
#include <QDBusServiceWatcher>
#include <QDBusVirtualObject>
#include <QGuiApplication>
#include <QtEndian>

namespace platform::ui {

/// The protocol's picture, (iiay): ARGB in network byte order.
struct NotifierPixmap {
    int width = 0;
    int height = 0;
    QByteArray pixels;

    friend QDBusArgument& operator<<(QDBusArgument& message, const NotifierPixmap& pixmap)
    {
        // The structure makes the three values one (iiay) argument instead of three separate ones.
        message.beginStructure();
        message << pixmap.width << pixmap.height << pixmap.pixels;
        message.endStructure();
        return message;
    }
    // Registering the type with Qt D-Bus takes an operator for each direction, although it is only
    // sent.
    friend const QDBusArgument& operator>>(const QDBusArgument& message, NotifierPixmap&) { return message; } // unused
};

/// The protocol's tooltip, (sa(iiay)ss), with a title alone: only its description may be read as markup.
struct NotifierTooltip {
    QString title;

    friend QDBusArgument& operator<<(QDBusArgument& message, const NotifierTooltip& tooltip)
    {
        message.beginStructure();
        // The empty values stand for icon name, pictures and description; they have to be there
        // for the signature to match.
        message << QString() << QList<NotifierPixmap>() << tooltip.title << QString();
        message.endStructure();
        return message;
    }
    friend const QDBusArgument& operator>>(const QDBusArgument& message, NotifierTooltip&) { return message; } // unused
};

namespace {

constexpr QLatin1String watcherName("org.kde.StatusNotifierWatcher");
constexpr QLatin1String itemInterface("org.kde.StatusNotifierItem");
constexpr QLatin1String itemPath("/StatusNotifierItem");
constexpr QLatin1String menuPath("/StatusNotifierItem/Menu");

QList<NotifierPixmap> notifierPixmaps(const QIcon& icon)
{
    QList<NotifierPixmap> pixmaps;
    for (const QSize size : icon.availableSizes()) {
        // A ratio of 1 gives pictures in real pixels. The format has 4 bytes to a pixel, so rows
        // have no padding: 22 by 22 pixels are 1936 bytes.
        QImage image = icon.pixmap(size, 1.0).toImage().convertToFormat(QImage::Format_ARGB32);
        QByteArray pixels(image.sizeInBytes(), Qt::Uninitialized);
        // Counts 32-bit values, not bytes. On a little-endian machine the pixel 0xff102030 lies in
        // memory as 30 20 10 ff and is sent as ff 10 20 30.
        qToBigEndian<quint32>(image.constBits(), pixels.size() / 4, pixels.data());
        pixmaps.append({image.width(), image.height(), pixels});
    }
    return pixmaps;
}

} // namespace

class StatusNotifier::Item final : public QDBusVirtualObject {
public:
    explicit Item(Events events) : events_(std::move(events))
    {
        // The types have to be registered before `properties` is first sent, or Qt can't write
        // them into a message.
        qDBusRegisterMetaType<NotifierPixmap>();
        qDBusRegisterMetaType<QList<NotifierPixmap>>();
        qDBusRegisterMetaType<NotifierTooltip>();
        // The objects come before the name, so whoever sees the name can already reach them. If a
        // step fails, `isShown_` stays false, and the owner can show the icon in another way.
        if (!bus_.isConnected() || !bus_.registerVirtualObject(itemPath, this) ||
            !bus_.registerVirtualObject(menuPath, &menu_) || !bus_.registerService(name_))
            return;
        const auto* const watcher =
            new QDBusServiceWatcher(watcherName, bus_, QDBusServiceWatcher::WatchForOwnerChange, this);
        connect(watcher, &QDBusServiceWatcher::serviceOwnerChanged, this,
            [this](const QString&, const QString&, const QString& owner) {
                // Comes before the event, because its receiver asks `isShown`. An empty owner
                // means that the watcher has gone.
                setTrayPresent(!owner.isEmpty());
                events_.trayChanged();
            });
        // The signal tells only of changes, so a watcher that is already running is asked for
        // once. No event is sent, as the owner is still being built.
        setTrayPresent(bus_.interface()->isServiceRegistered(watcherName));
    }
    ~Item() override { bus_.unregisterService(name_); }

    bool isShown() const { return isShown_; }

    // The signals carry no picture, only the news that there is one; the fields must therefore be
    // set before they are sent.
    void setIcon(const QIcon& icon, const QString& label)
    {
        pixmaps_ = notifierPixmaps(icon);
        label_ = label;
        for (const char* signal : {"NewIcon", "NewToolTip"})
            bus_.send(QDBusMessage::createSignal(itemPath, itemInterface, QLatin1String(signal)));
    }

    QString introspect(const QString&) const override
    {
        QString methods;
        for (const char* click : clickMethods)
            methods += QStringLiteral("<method name='%1'><arg type='i'/><arg type='i'/></method>").arg(click);
        return QStringLiteral("<interface name='%1'>%2</interface>").arg(itemInterface, methods);
    }

    bool handleMessage(const QDBusMessage& call, const QDBusConnection& connection) override
    {
        const QVariantList arguments = call.arguments();
        if (call.member() == QLatin1String("GetAll")) {
            connection.send(call.createReply(properties()));
        } else if (call.member() == QLatin1String("Get")) {
            // The arguments of Get are the interface and the property, hence index 1. An unknown
            // or absent name gives an invalid value and so the error.
            const QVariant value = properties().value(arguments.value(1).toString());
            connection.send(value.isValid()
                                ? call.createReply(QVariant::fromValue(QDBusVariant(value)))
                                : call.createErrorReply(QDBusError::UnknownProperty, arguments.value(1).toString()));
        } else if (isClick(call.member())) {
            // Replies first, so that the tray doesn't wait while the popover opens.
            connection.send(call.createReply());
            // Missing coordinates become 0, and `StatusItem` takes the point (0, 0) under Wayland
            // for an unknown place.
            events_.clicked({arguments.value(0).toInt(), arguments.value(1).toInt()});
        } else if (call.interface() == itemInterface) {
            // Trays go by this error to find out what an icon can do.
            connection.send(call.createErrorReply(QDBusError::UnknownMethod, call.member()));
        } else {
            // Leaves the call to Qt, which answers it with an error of its own.
            return false;
        }
        return true;
    }

private:
    /// GNOME's tray passes the click that opens the menu on as well, unless it is told that nobody takes it.
    bool isClick(const QString& member) const
    {
        // Right after the menu has opened, even a known click counts as unknown and gets the error
        // in `handleMessage`, so the popover doesn't open along with the menu.
        return !menu_.hasJustOpened() &&
               std::find(std::begin(clickMethods), std::end(clickMethods), member) != std::end(clickMethods);
    }

    /// Every mouse button opens the popover.
    static constexpr const char* clickMethods[] = {"Activate", "SecondaryActivate", "ContextMenu"};

    QVariantMap properties() const
    {
        // The empty icon name makes trays use the pictures. With `ItemIsMenu` false they send
        // clicks instead of only showing the menu.
        return {{"Category", "ApplicationStatus"}, {"Id", QGuiApplication::applicationName()},
            {"Title", QGuiApplication::applicationDisplayName()}, {"Status", "Active"}, {"IconName", QString()},
            {"IconPixmap", QVariant::fromValue(pixmaps_)}, {"ToolTip", QVariant::fromValue(NotifierTooltip{label_})},
            {"ItemIsMenu", false}, {"Menu", QVariant::fromValue(QDBusObjectPath(menuPath))}};
    }

    void setTrayPresent(bool isPresent)
    {
        isShown_ = isPresent;
        // Needed each time a watcher appears, since a restarted one knows of no items. The call
        // doesn't wait, so a slow tray can't hold up the program.
        if (isPresent)
            bus_.asyncCall(QDBusMessage::createMethodCall(watcherName, QStringLiteral("/StatusNotifierWatcher"),
                               watcherName, QStringLiteral("RegisterStatusNotifierItem"))
                           << name_);
    }

    const Events events_;
    // Built from `events_`, which therefore has to be declared above it.
    NotifierMenu menu_{events_.chosen};
    QDBusConnection bus_ = QDBusConnection::sessionBus();
    // The process number keeps programs apart: process 4242 gets
    // "org.kde.StatusNotifierItem-4242-1".
    const QString name_ = QStringLiteral("%1-%2-1").arg(itemInterface).arg(QGuiApplication::applicationPid());
    QList<NotifierPixmap> pixmaps_;
    QString label_;
    bool isShown_ = false;
};

StatusNotifier::StatusNotifier(Events events) : item_(std::make_unique<Item>(std::move(events))) {}

StatusNotifier::~StatusNotifier() = default;

bool StatusNotifier::isShown() const { return item_->isShown(); }

void StatusNotifier::setIcon(const QIcon& icon, const QString& label) { item_->setIcon(icon, label); }

} // namespace platform::ui
