/*
 * Picks the wording for how rarely backups run, testing for exactly a day or a week before falling
 * back to rounded hours.
 */
#include "Sources/WatchdogStatus/ScheduleLine.h"

#include "Sources/WatchdogStatus/StatusTexts.h"

namespace corvane {

std::optional<std::string> scheduleLine(const std::optional<TMSchedule>& schedule, const ScheduleWording& wording)
{
    using platform::durations::day;
    using platform::durations::hour;
    if (!schedule)
        return std::nullopt;
    if (schedule->automatic == false)
        return engineString(wording.byHand);
    if (!schedule->interval)
        return std::nullopt;
    if (*schedule->interval == day)
        return engineString(wording.daily);
    if (*schedule->interval == 7 * day)
        return engineString(wording.weekly);
    // 90 minutes is 1.5 hours and rounds to 2, so it gets a line; 80 minutes rounds to 1 and gets
    // none.
    const std::int64_t hours = statusTexts::rounded(*schedule->interval / hour);
    return hours < 2 ? std::nullopt : std::optional(engineString({wording.everySoManyHours, hours}));
}

} // namespace corvane
