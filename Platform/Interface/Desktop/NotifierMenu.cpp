/*
 * Answers a tray's D-Bus calls for a fixed menu: a root with one item below it. `handleMessage`
 * picks the reply by the method's name, and the helpers build the layout and properties that it
 * sends. The tray reports back through "Event": "opened" starts the timer that `hasJustOpened`
 * reads, and "clicked" calls `chosen_`.
 */
#include "Platform/Interface/Desktop/NotifierMenu.h"

#include "Platform/Interface/Desktop/LayerTexts.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVariant>

namespace platform::ui {

/// The protocol's description of an item and those below it, (ia{sv}av).
struct NotifierMenuLayout {
    int item = 0;
    QVariantMap properties;
    QVariantList children;

    // The order and types of the fields make up the D-Bus signature: int is "i", the map "a{sv}"
    // and the list "av". Changing them breaks the match with `introspect`.
    friend QDBusArgument& operator<<(QDBusArgument& message, const NotifierMenuLayout& layout)
    {
        message.beginStructure();
        message << layout.item << layout.properties << layout.children;
        message.endStructure();
        return message;
    }
    // Unused.
    friend const QDBusArgument& operator>>(const QDBusArgument& message, NotifierMenuLayout&) { return message; }
};

/// The protocol's properties of an item, (ia{sv}).
struct NotifierMenuItem {
    int item = 0;
    QVariantMap properties;

    friend QDBusArgument& operator<<(QDBusArgument& message, const NotifierMenuItem& item)
    {
        message.beginStructure();
        message << item.item << item.properties;
        message.endStructure();
        return message;
    }
    // Unused.
    friend const QDBusArgument& operator>>(const QDBusArgument& message, NotifierMenuItem&) { return message; }
};

namespace {

constexpr int root = 0;
constexpr int onlyItem = 1;

QVariantMap propertiesOf(int item)
{
    if (item == root)
        return {{"children-display", "submenu"}};
    // tr: The only item of the tray icon's menu: opens the popover. Trays show the menu after a right click, GNOME's
    // after every click.
    return {{"label", QString::fromStdString(localized("Show Status"))}};
}

// Calls itself just once: the root, 0, gets item 1 as its child, and any other number gets no
// children. The child is wrapped in a variant because the protocol's list of children is "av".
NotifierMenuLayout layoutFrom(int item)
{
    NotifierMenuLayout layout{item, propertiesOf(item), {}};
    if (item == root)
        layout.children.append(QVariant::fromValue(layoutFrom(onlyItem)));
    return layout;
}

} // namespace

NotifierMenu::NotifierMenu(std::function<void()> chosen) : chosen_(std::move(chosen))
{
    // Qt can send a custom type inside a QVariant only once it is registered. The list is a type
    // of its own and needs its own registration.
    qDBusRegisterMetaType<NotifierMenuLayout>();
    qDBusRegisterMetaType<NotifierMenuItem>();
    qDBusRegisterMetaType<QList<NotifierMenuItem>>();
}

bool NotifierMenu::hasJustOpened() const
{
    constexpr int clickDuration = 1000; // milliseconds
    // The timer is invalid until the first "opened" event, which gives false. After that, 300 ms
    // since opening gives true and 1200 ms gives false.
    return sinceOpened_.isValid() && !sinceOpened_.hasExpired(clickDuration);
}

QString NotifierMenu::introspect(const QString&) const
{
    return QStringLiteral("<interface name='com.canonical.dbusmenu'>"
                          "<method name='GetLayout'><arg type='i'/><arg type='i'/><arg type='as'/>"
                          "<arg type='u' direction='out'/><arg type='(ia{sv}av)' direction='out'/></method>"
                          "<method name='GetGroupProperties'><arg type='ai'/><arg type='as'/>"
                          "<arg type='a(ia{sv})' direction='out'/></method>"
                          "<method name='AboutToShow'><arg type='i'/><arg type='b' direction='out'/></method>"
                          "<method name='Event'><arg type='i'/><arg type='s'/><arg type='v'/><arg type='u'/></method>"
                          "</interface>");
}

bool NotifierMenu::handleMessage(const QDBusMessage& call, const QDBusConnection& connection)
{
    const QVariantList arguments = call.arguments();
    const QString member = call.member();
    if (member == QLatin1String("GetLayout")) {
        // Unsigned because the signature promises "u"; a plain int would go out as "i".
        constexpr std::uint32_t revision = 1; // it never changes
        // A missing argument becomes 0, which is the root. The requested depth and property names
        // are ignored, so the reply holds everything below the item.
        connection.send(call.createReply({revision, QVariant::fromValue(layoutFrom(arguments.value(0).toInt()))}));
    } else if (member == QLatin1String("GetGroupProperties")) {
        QList<NotifierMenuItem> items;
        // An array of ints arrives still packed in a QDBusArgument, so it needs the cast.
        for (const int item : qdbus_cast<QList<int>>(arguments.value(0)))
            items.append({item, propertiesOf(item)});
        connection.send(call.createReply(QVariant::fromValue(items)));
    } else if (member == QLatin1String("AboutToShow")) {
        connection.send(call.createReply(false)); // needs no update
    } else if (member == QLatin1String("Event")) {
        // Replies before acting, so that the tray needn't wait for `chosen_` to return.
        connection.send(call.createReply());
        if (arguments.value(1).toString() == QLatin1String("opened"))
            sinceOpened_.start();
        else if (arguments.value(1).toString() == QLatin1String("clicked"))
            chosen_();
    } else {
        // Tells Qt that the call wasn't handled, and Qt then replies with an error.
        return false;
    }
    return true;
}

} // namespace platform::ui
