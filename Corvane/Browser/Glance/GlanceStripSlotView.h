#pragma once

#include "CorvaneAppModel/GlanceStripSlot.h"
#include "Platform/Interface/Element.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One cell of the week strip: a backup's bar, or the mark that stands in for it. A click selects it, or clears the
/// selection where it is the selected one; while another cell is selected it is dimmed.
struct GlanceStripSlotView {
    GlanceStripSlot slot;
    double width = 0;
    double barWidth = 0;
    std::int64_t maxCount = 0; // that the tallest bar stands for
    std::string help;
    std::optional<std::int64_t> selected;
    platform::ui::Handler<void(std::optional<std::int64_t>)> select;

    platform::ui::Element body() const;

    friend bool operator==(const GlanceStripSlotView&, const GlanceStripSlotView&) = default;
};

/// The two strokes between backups that lie a week or more apart; they stand at the bottom of its frame.
struct GlanceStripBreak {
    std::int64_t days = 0;

    platform::ui::Element body() const;

    friend bool operator==(const GlanceStripBreak&, const GlanceStripBreak&) = default;
};

} // namespace corvane
