#pragma once

#include <optional>
#include <string>

namespace corvane {

/// Time that only counts while the computer is awake: what a snapshot's age is measured in.
struct WidgetClock {
    double uptime = 0;                      // seconds awake since the computer started
    std::optional<std::string> bootSession; // tells one start from the next

    static WidgetClock current();

    /// Seconds awake since `earlier`, as far as this start of the computer goes back.
    double awake(const WidgetClock& earlier) const;

    friend bool operator==(const WidgetClock&, const WidgetClock&) = default;
};

} // namespace corvane
