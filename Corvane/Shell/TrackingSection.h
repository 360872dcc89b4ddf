#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Sources/WatchdogStatus/TrackingStatus.h"

namespace corvane {

/// The section "Change Tracking" of Backup Health: a headline over a grid of labelled rows.
struct TrackingSection {
    TrackingStatus status;
    platform::ui::Handler<void(TrackingStatus::Action::Kind)> perform; // a row's button was pressed

    platform::ui::Element body() const;
};

} // namespace corvane
