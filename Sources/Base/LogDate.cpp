/*
 * Formats a time from its calendar fields in UTC, so the computer's own time zone doesn't change
 * the text.
 */
#include "Sources/Base/LogDate.h"

#include "Platform/Language/Calendar.h"

#include <cstdio>

namespace corvane {

std::string logDate(platform::Time date)
{
    const platform::Calendar::Fields fields = platform::Calendar("UTC").fields(date);
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02dZ", fields.year, fields.month, fields.day,
        fields.hour, fields.minute, fields.second);
    return text;
}

} // namespace corvane
