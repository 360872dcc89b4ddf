#include "Platform/Interface/Nodes/DesktopSettings.h"

#include "Platform/Interface/Nodes/Painting.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QTimer>

namespace platform::ui {
namespace {

const QString service = QStringLiteral("org.freedesktop.portal.Desktop");
const QString path = QStringLiteral("/org/freedesktop/portal/desktop");
const QString interface = QStringLiteral("org.freedesktop.portal.Settings");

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
    while (value.canConvert<QDBusVariant>())
        value = value.value<QDBusVariant>().variant();
    return value;
}

} // namespace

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
            if (reply.isError())
                return;
            setting.read(values, unwrapped(reply.value().variant()));
            if (changed)
                changed(values);
        });
    }
};

DesktopSettings::DesktopSettings() : impl_(std::make_unique<Impl>())
{
    const bool isDark = QApplication::palette().color(QPalette::Window).lightness() < 128;
    impl_->values.colorScheme = isDark ? ColorScheme::dark : ColorScheme::light;
}

DesktopSettings::~DesktopSettings() = default;

void DesktopSettings::follow(std::function<void(const Values&)> changed)
{
    impl_->changed = std::move(changed);
    impl_->changed(impl_->values);
    if (QGuiApplication::platformName() == QLatin1String("offscreen") || !QDBusConnection::sessionBus().isConnected())
        return;
    for (const Setting& setting : settings())
        impl_->ask(setting);
    // The portal's signal needs a slot with its signature; asking again now and then costs less.
    auto* const timer = new QTimer(impl_.get());
    timer->setInterval(10000);
    timer->setTimerType(Qt::VeryCoarseTimer);
    QObject::connect(timer, &QTimer::timeout, impl_.get(), [this] {
        for (const Setting& setting : settings())
            impl_->ask(setting);
    });
    timer->start();
}

QPalette paletteFor(ColorScheme scheme)
{
    const auto color = [&](Color value) { return toQt(value.in(scheme)); };
    QPalette palette;
    palette.setColor(QPalette::Window, color(Color::windowBackground));
    palette.setColor(QPalette::Base, color(Color::textBackground));
    palette.setColor(QPalette::AlternateBase, color(Color::sidebarBackground));
    palette.setColor(QPalette::Button, color(Color::windowBackground));
    palette.setColor(QPalette::ToolTipBase, color(Color::windowBackground));
    palette.setColor(QPalette::Highlight, color(Color::selection));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, color(Color::accent));
    palette.setColor(QPalette::PlaceholderText, color(Color::tertiary));
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        palette.setColor(role, color(Color::primary));
        palette.setColor(QPalette::Disabled, role, color(Color::tertiary));
    }
    return palette;
}

QString menuStyle(ColorScheme scheme)
{
    const auto name = [&](Color color) { return toQt(color.in(scheme)).name(QColor::HexArgb); };
    return QStringLiteral("QMenu { background: %1; color: %2; border: 1px solid %3; padding: 4px; }"
                          "QMenu::item { padding: 4px 24px 4px 10px; border-radius: 4px; }"
                          "QMenu::item:selected { background: %4; color: white; }"
                          "QMenu::item:disabled { color: %5; background: transparent; }"
                          "QMenu::separator { height: 1px; background: %3; margin: 4px 10px; }"
                          "QMenu::icon, QMenu::indicator { left: 6px; width: 14px; height: 14px; }")
        .arg(name(Color::windowBackground), name(Color::primary), name(Color::separator), name(Color::selection),
            name(Color::tertiary));
}

} // namespace platform::ui
