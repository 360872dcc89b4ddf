/*
 * Answers the widget system's requests for a placeholder, a single entry or a whole timeline. The
 * latter two read the application's snapshot afresh through `planFrom`, and a plan without entries
 * sends them to the widget's own contents.
 */
#include "CorvaneWidget/Timeline/SnapshotProvider.h"

#include "CorvaneWidget/Timeline/OwnContents.h"
#include "WidgetModel/WidgetShared.h"
#include "WidgetModel/WidgetSnapshot.h"

namespace corvane {

using namespace platform;

namespace {

/// Without entries where there is no snapshot.
WidgetSnapshot::Plan planFrom(Time now)
{
    const auto snapshot = WidgetSnapshot::load(WidgetShared::groupFolder());
    return snapshot ? snapshot->planTimeline(now, WidgetClock::current()) : WidgetSnapshot::Plan();
}

} // namespace

SnapshotEntry SnapshotProvider::placeholder(const Context&) const
{
    // Reads no snapshot, so it has something to show even before the application has run.
    const Time now = Time::now();
    return {now, previewContent(now)};
}

SnapshotEntry SnapshotProvider::getSnapshot(const Context& context) const
{
    const Time now = Time::now();
    // Takes the first planned content but dates it now, whatever date the plan gave it.
    if (const auto plan = planFrom(now); !plan.entries.empty())
        return {now, plan.entries.front().content};
    return {now, context.isPreview ? previewContent(now) : notRunningContent()};
}

ui::WidgetTimeline<SnapshotEntry> SnapshotProvider::getTimeline(const Context&) const
{
    const Time now = Time::now();
    const auto plan = planFrom(now);
    ui::WidgetTimeline<SnapshotEntry> timeline{{}, plan.reloadDate};
    for (const WidgetSnapshot::Entry& entry : plan.entries)
        timeline.entries.push_back({entry.date, entry.content});
    // The timeline never goes out empty: with nothing planned it holds one entry dated now.
    if (timeline.entries.empty())
        timeline.entries.push_back({now, notRunningContent()});
    return timeline;
}

} // namespace corvane
