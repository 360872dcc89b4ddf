#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"

namespace corvane {

/// Makes the sample dates, which are all relative to the day of `now`.
struct SampleClock {
    struct DayAndTime {
        int day = 0; // 0 is today, -1 yesterday
        int hour = 0;
        int minute = 0;
    };

    platform::Calendar calendar;
    platform::Time now;

    platform::Time at(DayAndTime when) const
    {
        const auto day = calendar.adding(when.day, platform::Calendar::Unit::day, calendar.startOfDay(now));
        return calendar.settingTime(when.hour, when.minute, 0, day.value());
    }
};

} // namespace corvane
