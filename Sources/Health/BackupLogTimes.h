#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"

#include <vector>

/// Time and day arithmetic of the backup log.
namespace corvane::backuplog {

/// The time rounded to milliseconds, the precision at which the log compares times.
double milliseconds(platform::Time time);

/// The union of both lists, ascending. Of equal times the first is kept.
std::vector<platform::Time> merged(std::vector<platform::Time> times, const std::vector<platform::Time>& more);

/// The first moment of the day that is `offset` days after that of `time`.
platform::Time startOfDay(platform::Time time, int offset, const platform::Calendar& calendar);

} // namespace corvane::backuplog
