#pragma once

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Element.h"

#include <functional>
#include <memory>
#include <string>

namespace platform::ui {

/// The application's icon in the system tray. A click opens a popover next to it; Escape or a click elsewhere closes
/// the popover. While the desktop has no tray, a small floating button that the user can drag stands in for the icon.
class StatusItem {
public:
    struct Icon {
        /// Draws 18 by 18 points. The tray's colour is unknown, so the icon is drawn in the dark colour scheme and gets
        /// a dark outline: `Color::primary` reads on any bar.
        std::function<void(Drawing&, Size)> draw;
        std::string label; // for screen readers and as tooltip
    };
    StatusItem(Icon icon, std::function<Element()> content);
    ~StatusItem();
    StatusItem(const StatusItem&) = delete;
    StatusItem& operator=(const StatusItem&) = delete;

    void setIcon(Icon icon);
    void open();
    void close(); // also the `dismiss` of the content's environment
    bool isOpen() const;
    /// `changed` is called whenever the popover opens or closes.
    void setOpened(std::function<void(bool isOpen)> changed);

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui
