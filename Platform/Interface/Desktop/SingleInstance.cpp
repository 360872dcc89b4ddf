/*
 * Keeps one running instance by owning a name on the session bus, and passes the links of a later
 * start to it. `claim` registers the object, then asks for the name; if that is taken, it calls
 * the owner and waits. In the owner the same kind of object receives the call, stores the
 * activation token, runs the callback and replies. That reply lets the later start give up, while
 * an error makes it try for the name again.
 */
#include "Platform/Interface/Desktop/SingleInstance.h"

#include "Platform/Foundation/Log.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusVirtualObject>

namespace platform::ui {
namespace {

constexpr QLatin1String applicationInterface("org.freedesktop.Application");
constexpr QLatin1String tokenKey("activation-token");
/// Holds the token with which a Wayland compositor lets a window take the focus. The toolkit uses it once.
constexpr const char* tokenVariable = "XDG_ACTIVATION_TOKEN";

/// The interface's rule: the bus name with slashes for dots.
QString objectPathOf(QString busName)
{
    // "org.example.my-app" becomes "/org/example/my_app", as a hyphen isn't allowed in an object
    // path.
    return QLatin1Char('/') +
           busName.replace(QLatin1Char('.'), QLatin1Char('/')).replace(QLatin1Char('-'), QLatin1Char('_'));
}

// The arguments have to match the signatures that `handleMessage` checks: the platform data alone
// for Activate, the links and then the data for Open.
QDBusMessage handOverCall(const QString& busName, const std::vector<std::string>& urls)
{
    QDBusMessage call = QDBusMessage::createMethodCall(
        busName, objectPathOf(busName), applicationInterface, QLatin1String(urls.empty() ? "Activate" : "Open"));
    QStringList links;
    for (const std::string& url : urls)
        links.append(QString::fromStdString(url));
    if (!links.isEmpty())
        call << links;
    QVariantMap platformData;
    if (qEnvironmentVariableIsSet(tokenVariable))
        platformData.insert(tokenKey, qEnvironmentVariable(tokenVariable));
    return call << platformData;
}

} // namespace

struct SingleInstance::Service final : QDBusVirtualObject {
    std::function<void(const std::vector<std::string>&)> requested;
    QString ownedName;

    QString introspect(const QString&) const override
    {
        return QStringLiteral("<interface name='org.freedesktop.Application'>"
                              "<method name='Activate'><arg type='a{sv}' direction='in'/></method>"
                              "<method name='Open'><arg type='as' direction='in'/><arg type='a{sv}' direction='in'/>"
                              "</method></interface>");
    }

    /// Runs on the main thread. An instance that is quitting therefore never replies, and the caller gets an error.
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override
    {
        // The signature is checked with the name, so the `last` and `first` below find arguments
        // of the right type.
        const bool opens = message.member() == QLatin1String("Open") && message.signature() == QLatin1String("asa{sv}");
        const bool activates =
            message.member() == QLatin1String("Activate") && message.signature() == QLatin1String("a{sv}");
        if (message.interface() != applicationInterface || !(opens || activates))
            return false;
        const QString token = qdbus_cast<QVariantMap>(message.arguments().last()).value(tokenKey).toString();
        // Set before the callback, so that a window shown from there can use the token.
        if (!token.isEmpty())
            qputenv(tokenVariable, token.toUtf8());
        std::vector<std::string> urls;
        for (const QString& url : opens ? message.arguments().first().toStringList() : QStringList())
            urls.push_back(url.toStdString());
        requested(urls);
        connection.send(message.createReply());
        return true;
    }
};

SingleInstance::SingleInstance(std::function<void(const std::vector<std::string>&)> requested)
    : service_(std::make_unique<Service>())
{
    service_->requested = std::move(requested);
}

SingleInstance::~SingleInstance()
{
    // Empty if the name was never granted; another instance's name is left alone.
    if (!service_->ownedName.isEmpty())
        QDBusConnection::sessionBus().unregisterService(service_->ownedName);
}

bool SingleInstance::claim(const std::string& busName, const Request& request)
{
    QDBusConnection bus = QDBusConnection::sessionBus();
    const QString name = QString::fromStdString(busName);
    // The object comes before the name: a later start may call as soon as the name is owned.
    // Without a bus, the program runs as if it were alone.
    if (!bus.isConnected() || !bus.registerVirtualObject(objectPathOf(name), service_.get()))
        return true;
    constexpr int attempts = 3;
    // An owner may quit between refusing the name and answering the call, and then the next round
    // can get the name. An owner that hangs costs up to 3 times 10 seconds.
    for (int attempt = 0; attempt < attempts; ++attempt) {
        const auto claimed = bus.interface()->registerService(name);
        if (!claimed.isValid())
            return true; // a bus that grants no names is as good as none
        if (claimed.value() == QDBusConnectionInterface::ServiceRegistered) {
            service_->ownedName = name;
            return true;
        }
        if (request.urls.empty() && !request.activates)
            return false;
        constexpr int patience = 10'000; // milliseconds
        if (bus.call(handOverCall(name, request.urls), QDBus::Block, patience).type() == QDBusMessage::ReplyMessage)
            return false;
    }
    // The name still belongs to the silent instance, so this start doesn't count as the owner.
    Log("launch").error("the running instance doesn't answer");
    return false;
}

} // namespace platform::ui
