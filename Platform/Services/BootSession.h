#pragma once

#include <optional>
#include <string>

/// The monotonic clock, which stops during sleep and restarts at each boot, and the boot ID that tells boots apart.
namespace platform {

/// Seconds since boot, not counting sleep.
double awakeTime();
std::optional<std::string> bootSessionID();

} // namespace platform
