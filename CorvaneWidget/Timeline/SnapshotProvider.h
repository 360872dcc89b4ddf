#pragma once

#include "Platform/Widgets/WidgetConfiguration.h"
#include "WidgetModel/WidgetContent.h"

namespace corvane {

struct SnapshotEntry {
    platform::Time date;
    WidgetContent content;
};

/// The widget's entries, made anew from the application's snapshot each time.
struct SnapshotProvider {
    using Context = platform::ui::WidgetContext;

    SnapshotEntry placeholder(const Context& context) const;
    SnapshotEntry getSnapshot(const Context& context) const;
    platform::ui::WidgetTimeline<SnapshotEntry> getTimeline(const Context& context) const;
};

} // namespace corvane
