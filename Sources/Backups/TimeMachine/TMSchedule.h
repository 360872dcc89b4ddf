#pragma once

#include <optional>

namespace corvane {

/// When Time Machine backs up by itself, as far as its preferences say so.
struct TMSchedule {
    std::optional<bool> automatic;
    std::optional<double> interval; // seconds, above 0
    std::optional<bool> requiresACPower;

    friend bool operator==(const TMSchedule&, const TMSchedule&) = default;
};

} // namespace corvane
