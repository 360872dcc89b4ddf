#pragma once

#include "Corvane/Browser/Glance/GlanceStripData.h"
#include "Platform/Interface/Element.h"

namespace corvane {

struct BrowserText;

/// What lies behind and under the week strip's bars: marks between the days, the baseline, brackets from inner backups
/// to the later backup's bar, and the days' names, none of which reaches beyond `width`. Screen readers skip it.
platform::ui::Element glanceStripAxis(
    const GlanceStripData& data, const GlanceStripGeometry::Layout& layout, const BrowserText& text, double width);

} // namespace corvane
