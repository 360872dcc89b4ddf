#pragma once

#include <QDBusVirtualObject>
#include <QElapsedTimer>

#include <functional>

namespace platform::ui {

/// The menu of a status notifier (com.canonical.dbusmenu). GNOME's tray opens it on every click, others on a right
/// click. Its only item calls `chosen`.
class NotifierMenu final : public QDBusVirtualObject {
public:
    explicit NotifierMenu(std::function<void()> chosen);

    /// Whether the menu opened no longer ago than a click lasts.
    bool hasJustOpened() const;

    QString introspect(const QString& path) const override;
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& connection) override;

private:
    std::function<void()> chosen_;
    QElapsedTimer sinceOpened_;
};

} // namespace platform::ui
