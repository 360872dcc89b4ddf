#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <memory>

namespace corvane {

class BrowserModel;
class TrackingMonitor;
class WatchdogModel;

/// The browser window's content: the sidebar, the bar with title and search field, the page that the model's mode and
/// section choose, and the window's sheets.
struct BrowserWindow {
    std::shared_ptr<BrowserModel> model;
    WatchdogStatus status;
    std::shared_ptr<TrackingMonitor> tracking = {}; // may be null
    platform::ui::Handler<void(const WatchdogStatus::Action&)> perform = {};

    platform::ui::Element body() const;
};

/// A `BrowserWindow` that follows the application's status.
struct BrowserRoot {
    std::shared_ptr<BrowserModel> model;
    std::shared_ptr<WatchdogModel> watchdog;
    std::shared_ptr<TrackingMonitor> tracking;

    platform::ui::Element body() const;
};

} // namespace corvane
