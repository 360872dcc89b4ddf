/*
 * Finds the first stretch of text that has the shape of `form` and lets the calendar turn its
 * numbers into a date. Later stretches aren't tried, even if the calendar has no date for the
 * first.
 */
#include "Sources/Backups/BackupDate.h"

#include <algorithm>
#include <cstddef>

namespace corvane::TMUtil {

namespace {

// A "0" stands for any digit; the hyphens stand for themselves.
constexpr std::string_view form = "0000-00-00-000000";

// The text must have at least `form.size()` characters from `start` on, as the loop in
// `backupDate` ensures.
bool isDateAt(std::string_view text, std::size_t start)
{
    return std::equal(
        form.begin(), form.end(), text.begin() + static_cast<std::ptrdiff_t>(start), [](char expected, char letter) {
            return expected == '0' ? letter >= '0' && letter <= '9' : letter == expected;
        });
}

int number(std::string_view digits)
{
    int value = 0;
    for (const char digit : digits)
        value = value * 10 + (digit - '0');
    return value;
}

} // namespace

std::optional<platform::Time> backupDate(std::string_view text, const platform::Calendar& calendar)
{
    for (std::size_t start = 0; start + form.size() <= text.size(); ++start) {
        if (!isDateAt(text, start))
            continue;
        const std::string_view date = text.substr(start, form.size());
        return calendar.date({number(date.substr(0, 4)), number(date.substr(5, 2)), number(date.substr(8, 2)),
            number(date.substr(11, 2)), number(date.substr(13, 2)), number(date.substr(15, 2))});
    }
    return std::nullopt;
}

} // namespace corvane::TMUtil
