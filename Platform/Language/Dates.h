#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Platform/Language/Locale.h"

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// A date with the fields that `fields` names, in the locale's own order and punctuation: "jmm" time of day (12 or 24
/// hours as the locale has it), "j" the hour, "EEE" short weekday, "d" day, "MMM" short month, "dMMM", "dMMMy",
/// "EEEdMMMy". Formatters are cached, so that a repeated call is quick.
std::string dateText(Time time, std::string_view fields, const Calendar& calendar, const Locale& locale);

/// Dates in one fixed pattern for names and files ("yyyy-MM-dd-HHmmss"), the same for every user.
class FixedDateFormat {
public:
    FixedDateFormat(std::string pattern, const Calendar& calendar);

    std::string text(Time time) const;
    /// Nothing unless the whole text is a date in this pattern.
    std::optional<Time> date(std::string_view text) const;

private:
    std::string pattern_;
    Calendar calendar_;
};

} // namespace platform
