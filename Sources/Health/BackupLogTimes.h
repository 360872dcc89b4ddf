#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"

#include <vector>

/// How the backup log takes times and days.
namespace corvane::backuplog {

/// Rounded: two times of the log are the same when this is.
double milliseconds(platform::Time time);

/// Both lists as one, ascending; of times that are the same the first one stays.
std::vector<platform::Time> merged(std::vector<platform::Time> times, const std::vector<platform::Time>& more);

/// The first moment of the day that is `offset` days after that of `time`.
platform::Time startOfDay(platform::Time time, int offset, const platform::Calendar& calendar);

} // namespace corvane::backuplog
