#pragma once

#include "Platform/Interface/Element.h"
#include "Platform/Interface/Handler.h"
#include "Sources/WatchdogStatus/WatchdogStatus.h"

namespace corvane {

/// How the backups stand: a circled symbol, the headline, a subtitle, and a button for the one thing to do about it.
/// It brings its own padding of 16 points.
struct VerdictHeader {
    WatchdogStatus status;
    bool compact = false; // the popover's form, which has a subtitle of its own
    platform::ui::Handler<void(const WatchdogStatus::Action&)> perform;

    platform::ui::Element body() const;

    /// The name of the symbol that stands for a badge.
    static const char* symbol(WatchdogStatus::Badge badge);
};

} // namespace corvane
