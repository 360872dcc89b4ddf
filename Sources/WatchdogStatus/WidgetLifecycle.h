#pragma once

#include "Platform/Foundation/Time.h"
#include "WidgetModel/WidgetSnapshot.h"

#include <optional>

namespace corvane {

/// Keeps track of what the widget shows, so that it is reloaded only when it would otherwise show something else. The
/// owner performs the `Action` that each call returns, and reports failed writes. Not thread-safe.
class WidgetLifecycle {
public:
    static constexpr double clockSlack = 300;     // seconds that the wall clock may run ahead of the time awake
    static constexpr double powerOffWindow = 120; // a quit within this time belongs to the power-off

    struct Action {
        std::optional<WidgetSnapshot> write;
        bool reload = false;
        friend bool operator==(const Action&, const Action&) = default;
    };

    /// A new snapshot after a check. Nothing is written any more once the application has said that it quits.
    Action publish(WidgetSnapshot snapshot, platform::Time now, const WidgetClock& clock);
    /// The application quits. Nothing is written when the computer powers off: the widget is to look the same after
    /// the restart.
    Action quitting(platform::Time now, const WidgetClock& clock);
    /// The widget's processes were ended and start anew.
    Action extensionRestarted();
    /// The snapshot of the last action could not be written: the widget has what it had, and is reloaded next time.
    void writeFailed();

    void notePoweringOff(platform::Time at) { poweringOffAt_ = at; }
    bool isPoweringOff(platform::Time now) const;

    /// Whether the widget, which has `loaded`, would show something else with `next` before its next scheduled reload.
    static bool needsReload(const std::optional<WidgetSnapshot>& loaded, const WidgetSnapshot& next, platform::Time now,
        const WidgetClock& clock);

private:
    std::optional<WidgetSnapshot> loaded_;  // what the widget has
    std::optional<WidgetSnapshot> written_; // what the file holds
    std::optional<platform::Time> poweringOffAt_;
    bool quitWritten_ = false;
    bool reloadPending_ = false;
};

} // namespace corvane
