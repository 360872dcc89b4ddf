#pragma once

#include <optional>
#include <string>

/// Time that only counts while the machine is awake. It begins anew with each start of the machine, which the session's
/// identifier tells apart.
namespace platform {

/// Seconds since the machine started, without those asleep.
double awakeTime();
std::optional<std::string> bootSessionID();

} // namespace platform
