/*
 * Follows the desktop's colour scheme and animation setting through the settings portal on the
 * session bus. The constructor makes a first guess from the palette, and follow() reports that at
 * once, then asks for each setting without blocking. Every answer updates the shared values and
 * calls the callback again. Later change signals only restart a timer, which asks for all settings
 * anew.
 */
#include "Platform/Interface/Nodes/DesktopSettings.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QPalette>
#include <QTimer>

namespace platform::ui {
namespace {

const QString service = QStringLiteral("org.freedesktop.portal.Desktop");
const QString path = QStringLiteral("/org/freedesktop/portal/desktop");
const QString interface = QStringLiteral("org.freedesktop.portal.Settings");

// Says where a setting is found and how its answer is written into the values; another setting
// only needs another entry in the table below.
struct Setting {
    QString group;
    QString key;
    std::function<void(DesktopSettings::Values&, const QVariant&)> read;
};

const std::vector<Setting>& settings()
{
    static const std::vector<Setting> all{
        {QStringLiteral("org.freedesktop.appearance"), QStringLiteral("color-scheme"),
            [](DesktopSettings::Values& values, const QVariant& value) {
                // Only 1 means dark; every other number, and a value that can't be converted,
                // gives light.
                values.colorScheme = value.toUInt() == 1 ? ColorScheme::dark : ColorScheme::light;
            }},
        {QStringLiteral("org.gnome.desktop.interface"), QStringLiteral("enable-animations"),
            [](DesktopSettings::Values& values, const QVariant& value) { values.reducesMotion = !value.toBool(); }},
    };
    return all;
}

/// The portal wraps some values twice.
QVariant unwrapped(QVariant value)
{
    // Unwraps as often as needed, so a variant within a variant and a plain value both end as the
    // plain value.
    while (value.canConvert<QDBusVariant>())
        value = value.value<QDBusVariant>().variant();
    return value;
}

} // namespace

// Being a QObject, it owns the watchers and the timer and is the context of their connections, so
// no callback runs once the settings are destroyed.
struct DesktopSettings::Impl : QObject {
    Values values;
    std::function<void(const Values&)> changed;

    void ask(const Setting& setting)
    {
        QDBusMessage call = QDBusMessage::createMethodCall(service, path, interface, QStringLiteral("Read"));
        call << setting.group << setting.key;
        auto* const watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, setting](QDBusPendingCallWatcher* answered) {
            answered->deleteLater();
            const QDBusPendingReply<QDBusVariant> reply = *answered;
            // Without a portal, or if it doesn't know the key, the value stays as it was.
            if (reply.isError())
                return;
            setting.read(values, unwrapped(reply.value().variant()));
            // Called for each answer, even when nothing is different, so one round of questions
            // can lead to several calls.
            if (changed)
                changed(values);
        });
    }
};

DesktopSettings::DesktopSettings() : impl_(std::make_unique<Impl>())
{
    // Lightness runs from 0 to 255, so a window colour in the darker half counts as dark. The
    // palette requires that the application object already exists.
    const bool isDark = QApplication::palette().color(QPalette::Window).lightness() < 128;
    impl_->values.colorScheme = isDark ? ColorScheme::dark : ColorScheme::light;
}

DesktopSettings::~DesktopSettings() = default;

void DesktopSettings::follow(std::function<void(const Values&)> changed)
{
    impl_->changed = std::move(changed);
    // Runs before follow() returns, so the callback must not be empty and what it uses must be
    // ready.
    impl_->changed(impl_->values);
    if (QGuiApplication::platformName() == QLatin1String("offscreen") || !QDBusConnection::sessionBus().isConnected())
        return;
    for (const Setting& setting : settings())
        impl_->ask(setting);
    // A bus signal can only be connected to a slot that moc has seen, so the portal's signal starts a timer, which then
    // reads the settings again. That also merges the burst of signals of a change of theme.
    auto* const timer = new QTimer(impl_.get());
    timer->setSingleShot(true);
    // Each start() begins the wait afresh, so the settings are read once, 50 ms after the last
    // signal of a burst.
    timer->setInterval(50);
    QObject::connect(timer, &QTimer::timeout, impl_.get(), [this] {
        for (const Setting& setting : settings())
            impl_->ask(setting);
    });
    // The slot takes no arguments, so the signal's group, key and value are dropped; that is why
    // the timer asks for all settings.
    QDBusConnection::sessionBus().connect(
        service, path, interface, QStringLiteral("SettingChanged"), timer, SLOT(start()));
}

} // namespace platform::ui
