#pragma once

#include <optional>
#include <string>

namespace corvane {

/// A monotonic clock that stops during sleep, used for a snapshot's age.
struct WidgetClock {
    double uptime = 0;                      // seconds awake since boot
    std::optional<std::string> bootSession; // identifies the boot

    static WidgetClock current();

    /// Seconds awake since `earlier`, at most since boot.
    double awake(const WidgetClock& earlier) const;

    friend bool operator==(const WidgetClock&, const WidgetClock&) = default;
};

} // namespace corvane
