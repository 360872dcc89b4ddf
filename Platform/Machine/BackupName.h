#pragma once

#include "Platform/Foundation/Time.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform::timemachine {

/// "2024-03-05-141502" for a time, in the machine's time zone.
std::string nameOfDate(Time time);
/// Parses a date of that form at the start of a text; nothing if there is none.
std::optional<Time> dateOfName(std::string_view name);

/// The same moment one calendar month later; the month's last day if it has no such day.
Time monthAfter(Time time);
/// The calendar day of a time, as a number that only serves to compare days.
int dayOf(Time time);

} // namespace platform::timemachine
