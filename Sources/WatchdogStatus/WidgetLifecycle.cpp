/*
 * Decides which snapshot goes to the file and whether the widget is reloaded. The state is a pair:
 * a reload sets `loaded_` equal to what is written, while a write without one lets `written_` run
 * ahead. After a quit is written, publishing yields nothing until a failed write lifts that.
 */
#include "Sources/WatchdogStatus/WidgetLifecycle.h"

#include "Sources/WatchdogStatus/WidgetContentBuilder.h"
#include "Sources/WatchdogStatus/WidgetPlanner.h"

#include <algorithm>
#include <set>

namespace corvane {

using platform::Time;

WidgetLifecycle::Action WidgetLifecycle::publish(WidgetSnapshot snapshot, Time now, const WidgetClock& clock)
{
    if (quitWritten_)
        return {};
    // A widget whose snapshot is stale has asked for the file by itself.
    if (loaded_ && !loaded_->quit && loaded_->age(clock) >= WidgetSnapshot::staleAfter && written_)
        loaded_ = written_;
    snapshot.quit = false;
    // A pending reload wins even where both snapshots look alike, because `loaded_` may then name
    // one that never reached the file.
    const bool reload = reloadPending_ || needsReload(loaded_, snapshot, now, clock);
    reloadPending_ = false;
    written_ = snapshot;
    if (reload)
        loaded_ = snapshot;
    return {std::move(snapshot), reload};
}

WidgetLifecycle::Action WidgetLifecycle::quitting(Time now, const WidgetClock& clock)
{
    if (quitWritten_ || isPoweringOff(now))
        return {};
    WidgetSnapshot snapshot;
    if (written_) {
        snapshot = *written_;
    } else {
        snapshot.clock = clock;
        snapshot.notRunning = WidgetContentBuilder::notRunning();
    }
    snapshot.quit = true;
    snapshot.writtenAt = now;
    written_ = loaded_ = snapshot;
    quitWritten_ = true;
    return {std::move(snapshot), true};
}

WidgetLifecycle::Action WidgetLifecycle::extensionRestarted()
{
    // With no snapshot to load yet, the reload waits for the first `publish`.
    if (!written_) {
        reloadPending_ = true;
        return {};
    }
    loaded_ = written_;
    return {std::nullopt, true};
}

void WidgetLifecycle::writeFailed()
{
    reloadPending_ = true;
    quitWritten_ = false;
}

bool WidgetLifecycle::isPoweringOff(Time now) const
{
    return poweringOffAt_ && now >= *poweringOffAt_ && now - *poweringOffAt_ < powerOffWindow;
}

bool WidgetLifecycle::needsReload(
    const std::optional<WidgetSnapshot>& loaded, const WidgetSnapshot& next, Time now, const WidgetClock& clock)
{
    if (!loaded || loaded->quit != next.quit)
        return true;
    const double age = loaded->age(clock);
    const double sinceWritten = now - loaded->writtenAt;
    // With 1,000 seconds by the wall clock but an age of 600, the gap of 400 exceeds `clockSlack`
    // and forces a reload.
    if (sinceWritten - age > clockSlack || sinceWritten > WidgetPlanner::horizon || age >= WidgetSnapshot::staleAfter)
        return true;

    const Time staleAt = now + (WidgetSnapshot::staleAfter - age);
    // Comparing at `now` and wherever an entry of either snapshot begins covers each change in
    // looks. Moments from `staleAt` on are left out, as the loaded snapshot is stale by then.
    std::set<Time> moments{now};
    for (const WidgetSnapshot* snapshot : {&*loaded, &next}) {
        for (const WidgetSnapshot::Entry& entry : snapshot->entries) {
            if (entry.date > now && entry.date < staleAt)
                moments.insert(entry.date);
        }
    }
    const auto look = [](const WidgetSnapshot& snapshot, Time date) {
        const std::optional<WidgetContent> content = snapshot.contentAt(date);
        return content ? std::optional(content->renderKey()) : std::nullopt;
    };
    return std::ranges::any_of(moments, [&](Time date) { return look(*loaded, date) != look(next, date); });
}

} // namespace corvane
