#pragma once

#include "Platform/Interface/Handler.h"
#include "Sources/Health/BackupSpan.h"
#include "Sources/WatchdogStatus/GlanceScanOffer.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

#include <optional>

namespace corvane {

/// The offer to scan older backups, with what its buttons do.
struct GlanceScanControl {
    GlanceScanOffer offer;
    platform::ui::Handler<void(TrackingStatus::Action::Kind)> perform;
    platform::ui::Handler<> hide;

    friend bool operator==(const GlanceScanControl&, const GlanceScanControl&) = default;
};

/// What the window knows of Time Machine and of the engine, for the top of At a Glance.
struct GlanceStatus {
    bool attention = false; // the backups need the user
    bool backingUp = false;
    std::optional<WatchdogStatus::NextBackup> nextBackup = {};
    std::optional<BackupSpan::GlanceLine> span = {}; // how far back the backups reach
    std::optional<GlanceScanControl> scan = {};

    friend bool operator==(const GlanceStatus&, const GlanceStatus&) = default;
};

} // namespace corvane
