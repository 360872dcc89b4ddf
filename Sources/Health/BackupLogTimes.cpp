#include "Sources/Health/BackupLogTimes.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace corvane::backuplog {

using platform::Calendar;
using platform::Time;

double milliseconds(Time time) { return std::round(time.seconds * 1000); }

std::vector<Time> merged(std::vector<Time> times, const std::vector<Time>& more)
{
    times.insert(times.end(), more.begin(), more.end());
    std::set<double> seen;
    std::erase_if(times, [&](Time time) { return !seen.insert(milliseconds(time)).second; });
    std::sort(times.begin(), times.end());
    return times;
}

Time startOfDay(Time time, int offset, const Calendar& calendar)
{
    const Time today = calendar.startOfDay(time);
    // Where the clocks change at midnight, a day may begin at another time than its neighbour.
    const std::optional<Time> other = calendar.adding(offset, Calendar::Unit::day, today);
    return other ? calendar.startOfDay(*other) : today;
}

} // namespace corvane::backuplog
