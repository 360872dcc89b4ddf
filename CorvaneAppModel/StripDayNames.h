#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"

#include <string>

namespace corvane {

/// How the week strip names days, under its bars and in its tooltips.
struct StripDayNames {
    platform::Time today;
    platform::Calendar calendar;
    platform::Locale locale;
    std::string todayText;  // "Today" in the interface's language
    bool isNumeric = false; // "21" in place of "Mon"

    std::string dayText(platform::Time date) const;
    /// "Thu–Tue", "Mon–Today"; one name where both dates fall on one day.
    std::string dayRangeText(platform::Time first, platform::Time last) const;
};

} // namespace corvane
