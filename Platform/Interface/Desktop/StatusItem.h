#pragma once

#include "Platform/Interface/Drawing.h"
#include "Platform/Interface/Element.h"

#include <functional>
#include <memory>
#include <string>

namespace platform::ui {

/// The application's icon in the desktop's bar; a click opens a window below it, a click elsewhere closes that. On a
/// desktop without a place for such icons a small button at the edge of the screen stands in for it.
class StatusItem {
public:
    struct Icon {
        std::function<void(Drawing&, Size)> draw; // 18 by 18 points, for the bar's colours
        std::string label;                        // for screen readers and as tooltip
    };
    StatusItem(Icon icon, std::function<Element()> content);
    ~StatusItem();
    StatusItem(const StatusItem&) = delete;
    StatusItem& operator=(const StatusItem&) = delete;

    void setIcon(Icon icon);
    void open();
    void close(); // also the `dismiss` of the content's environment
    bool isOpen() const;
    /// Whether the window has just opened (true) or closed.
    void setOpened(std::function<void(bool isOpen)> changed);

private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

} // namespace platform::ui
