/*
 * Names a day or a range of days, with today's own text in place of its date.
 */
#include "CorvaneAppModel/StripDayNames.h"

#include "Platform/Language/Dates.h"

namespace corvane {

std::string StripDayNames::dayText(platform::Time date) const
{
    if (calendar.isSameDay(date, today))
        return todayText;
    return platform::dateText(date, isNumeric ? "d" : "EEE", calendar, locale);
}

std::string StripDayNames::dayRangeText(platform::Time first, platform::Time last) const
{
    // Each end is named separately, so a range can end in "Today".
    return calendar.isSameDay(first, last) ? dayText(first) : dayText(first) + "–" + dayText(last);
}

} // namespace corvane
