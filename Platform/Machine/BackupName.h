#pragma once

#include "Platform/Foundation/Time.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform::timemachine {

/// "2024-03-05-141502" for a time, in the machine's time zone.
std::string nameOfDate(Time time);
/// The time that a text begins with in that form; nothing where it does not.
std::optional<Time> dateOfName(std::string_view name);

/// The same moment one calendar month later; the month's last day where it has no such day.
Time monthAfter(Time time);
/// The calendar day of a time, as a number that only serves to compare days.
int dayOf(Time time);

} // namespace platform::timemachine
