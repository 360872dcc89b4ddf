#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <optional>
#include <string>

namespace corvane {

/// The sidebar's footer: the backups' state at a glance, as a button that opens Backup Health. A problem with change
/// tracking takes the status's place only while the backups themselves are fine.
struct HealthLine {
    WatchdogStatus status;
    std::optional<TrackingStatus::SidebarLine> tracking;
    std::optional<std::string> backupsNote; // "Old backups deleted"
    bool selected = false;                  // Backup Health is shown
    platform::ui::Handler<> action;

    platform::ui::Element body() const;
};

} // namespace corvane
