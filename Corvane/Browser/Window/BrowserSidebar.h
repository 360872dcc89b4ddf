#pragma once

#include "Platform/Interface/Element.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <memory>
#include <optional>
#include <string>

namespace corvane {

class BrowserModel;

/// The window's first column: the views of changes, the locations, and the health line as a footer.
struct BrowserSidebar {
    std::shared_ptr<BrowserModel> model;
    WatchdogStatus status;
    std::optional<TrackingStatus::SidebarLine> tracking;
    std::optional<std::string> backupsNote;

    platform::ui::Element body() const;

    friend bool operator==(const BrowserSidebar&, const BrowserSidebar&) = default;
};

} // namespace corvane
