#pragma once

#include <QIcon>
#include <QPoint>
#include <QString>

#include <functional>
#include <memory>

namespace platform::ui {

/// An icon in a tray that speaks the StatusNotifierItem protocol on the session bus. It registers whenever such a tray
/// starts. The toolkit's own tray icon can't be used for this: it looks for a tray only once.
class StatusNotifier {
public:
    struct Events {
        /// With the position that the tray reports, in device pixels; some trays report 0, 0.
        std::function<void(QPoint)> clicked;
        /// The only item of the menu that some trays open instead of passing on a click.
        std::function<void()> chosen;
        /// `isShown` has changed.
        std::function<void()> trayChanged;
    };
    explicit StatusNotifier(Events events);
    ~StatusNotifier();

    /// Whether there is such a tray.
    bool isShown() const;
    /// `label` is the tooltip, as plain text.
    void setIcon(const QIcon& icon, const QString& label);

private:
    class Item;
    std::unique_ptr<Item> item_;
};

} // namespace platform::ui
