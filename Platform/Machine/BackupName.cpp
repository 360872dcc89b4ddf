/*
 * Turns moments into the date texts that name backups and back, and does calendar arithmetic on
 * them. Each conversion passes through std::tm in the machine's local time zone, so the same name
 * read after a change of zone gives another moment. Names hold whole seconds only.
 */
#include "Platform/Machine/BackupName.h"

#include <algorithm>
#include <cstdio>
#include <ctime>

namespace platform::timemachine {
namespace {

std::tm fields(Time time)
{
    ::tzset();
    const std::time_t seconds = time.floorSeconds();
    std::tm fields{};
    ::localtime_r(&seconds, &fields);
    return fields;
}

Time timeOf(std::tm fields)
{
    ::tzset();
    // Lets mktime find out whether summer time holds on that date. The flag that monthAfter brings
    // along belongs to the old date and could shift the result by an hour.
    fields.tm_isdst = -1;
    return {static_cast<double>(std::mktime(&fields))};
}

int daysIn(int month, int year) // month 0 to 11, year since 1900
{
    std::tm last{};
    last.tm_year = year;
    last.tm_mon = month + 1;
    // Day 0 is the day before the first, so mktime steps back into the wanted month: February 2024
    // (1, 124) becomes 0 March and yields 29.
    last.tm_mday = 0;
    last.tm_hour = 12;
    last.tm_isdst = -1;
    std::mktime(&last);
    return last.tm_mday;
}

} // namespace

std::string nameOfDate(Time time)
{
    const std::tm at = fields(time);
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d-%02d%02d%02d", at.tm_year + 1900, at.tm_mon + 1, at.tm_mday,
        at.tm_hour, at.tm_min, at.tm_sec);
    return text;
}

std::optional<Time> dateOfName(std::string_view name)
{
    constexpr std::string_view form = "0000-00-00-000000";
    if (name.size() < form.size())
        return std::nullopt;
    // Once this has passed, sscanf can fill all six fields. Text after the first 17 characters is
    // ignored.
    for (std::size_t i = 0; i < form.size(); ++i) {
        const bool isDigit = name[i] >= '0' && name[i] <= '9';
        if (form[i] == '0' ? !isDigit : name[i] != form[i])
            return std::nullopt;
    }
    std::tm at{};
    const std::string text(name.substr(0, form.size()));
    std::sscanf(text.c_str(), "%4d-%2d-%2d-%2d%2d%2d", &at.tm_year, &at.tm_mon, &at.tm_mday, &at.tm_hour, &at.tm_min,
        &at.tm_sec);
    at.tm_year -= 1900;
    at.tm_mon -= 1;
    const bool isDate = at.tm_mon >= 0 && at.tm_mon < 12 && at.tm_mday > 0 &&
                        at.tm_mday <= daysIn(at.tm_mon, at.tm_year) && at.tm_hour < 24 && at.tm_min < 60 &&
                        at.tm_sec < 60;
    return isDate ? std::optional(timeOf(at)) : std::nullopt;
}

Time monthAfter(Time time)
{
    std::tm at = fields(time);
    at.tm_mon += 1;
    if (at.tm_mon == 12) {
        at.tm_mon = 0;
        at.tm_year += 1;
    }
    at.tm_mday = std::min(at.tm_mday, daysIn(at.tm_mon, at.tm_year));
    return timeOf(at) + (time.seconds - static_cast<double>(time.floorSeconds()));
}

int dayOf(Time time)
{
    const std::tm at = fields(time);
    // tm_yday is at most 365, so with 366 numbers for a year no two days share one.
    return at.tm_year * 366 + at.tm_yday;
}

} // namespace platform::timemachine
