#pragma once

#include "Platform/Foundation/Time.h"

#include <vector>

namespace platform::timemachine {

/// Returns the backups of a destination that are to be deleted at `now`: all backups of the last 24 hours stay, of
/// older ones the first of each day, and of those older than a month one a week, counted from the oldest. The oldest
/// and the newest always stay. `backups` are ascending. `ThinningRules` (Sources/Health) forecasts this for Last Copy
/// at Risk: a backup that it announces as thinned must be one that is deleted here.
std::vector<Time> thinnedBackups(const std::vector<Time>& backups, Time now);

} // namespace platform::timemachine
