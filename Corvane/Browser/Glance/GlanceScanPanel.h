#pragma once

#include "Corvane/Browser/Glance/GlanceStatus.h"
#include "Platform/Interface/Element.h"

namespace corvane {

/// The panel on older backups that are not scanned yet: a card that offers the scan, or a line with its progress.
struct GlanceScanPanel {
    GlanceScanControl control;
    platform::ui::Handler<> openHealth;

    platform::ui::Element body() const;
};

} // namespace corvane
