#pragma once

#include "Corvane/Browser/Glance/GlanceStripData.h"
#include "Corvane/Browser/Glance/GlanceTone.h"
#include "Corvane/Browser/Text/BrowserText.h"
#include "Platform/Interface/Element.h"
#include "Sources/Browse/PendingSummary.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace corvane {

/// The week strip: a bar for each backup (where it is too narrow, for each day), the block of what is not backed up
/// yet, and below them the legend or a line on the selected bar. The bars are one Tab stop: Left, Right, Home and End
/// move the selection, Return opens the selected backup in All Changes.
struct GlanceStrip {
    std::shared_ptr<const GlanceStripData> data;
    std::optional<platform::Time> newest; // backup
    std::int64_t days = 0;
    std::optional<GlancePending> pending;
    GlanceTone tone = GlanceTone::normal;
    std::optional<std::int64_t> selected;             // a backup
    platform::ui::Handler<bool(std::int64_t)> listed; // whether All Changes lists the backup
    BrowserText text;
    platform::ui::Handler<void(std::optional<std::int64_t>)> select;
    platform::ui::Handler<void(std::int64_t)> show; // in All Changes

    platform::ui::Element body() const;
};

} // namespace corvane
