#pragma once

#include "CorvaneWidget/Timeline/SnapshotProvider.h"
#include "Platform/Widgets/WidgetConfiguration.h"

namespace corvane {

struct WidgetEntryView {
    SnapshotEntry entry;

    platform::ui::Element body() const;
};

/// The one widget: the backup status in three sizes.
struct QuillmereWidget {
    platform::ui::WidgetConfiguration body() const;
};

} // namespace corvane
