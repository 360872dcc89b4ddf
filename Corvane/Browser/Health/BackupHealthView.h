#pragma once

#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Health/BackupLeftovers.h"
#include "Sources/Health/BackupSpan.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <optional>
#include <vector>

namespace corvane {

/// The page Backup Health: how the backups stand, how far back they go, what is stuck on the backup disks, and how
/// change tracking is doing. It scrolls, and takes all the room offered.
struct BackupHealthView {
    WatchdogStatus status;
    BrowserText text;
    std::optional<BackupSpan::Jump> jump = std::nullopt;
    std::optional<BackupSpan::Move> moved = std::nullopt; // not shown beside a jump
    std::vector<BackupLeftovers::Report> leftovers = {};
    bool leftoverDatesShown = false; // at first; each line then keeps its own state
    std::optional<TrackingStatus> tracking = std::nullopt;
    platform::ui::Handler<void(TrackingStatus::Action::Kind)> trackingAction = {};
    platform::ui::Handler<void(const WatchdogStatus::Action&)> perform = {};

    platform::ui::Element body() const;
};

} // namespace corvane
