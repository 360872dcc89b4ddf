/*
 * Writes dates as a locale has them, and in fixed patterns that can be read back. Both ways use
 * cached formatters, each with a lock that is held while it works. Reading parses in UTC, checks
 * the result by printing it again, and only then places it in the calendar's own zone.
 */
#include "Platform/Language/Dates.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Unicode.h"

#include <unicode/dtptngen.h>
#include <unicode/smpdtfmt.h>
#include <unicode/timezone.h>

#include <cmath>
#include <mutex>

namespace platform {

namespace {

/// A date format that threads take turns with: the library does not promise that it can be shared.
class Format {
public:
    Format(const icu::UnicodeString& pattern, const icu::Locale& locale, const std::string& timeZone)
        : format_(pattern, locale, status_)
    {
        format_.adoptTimeZone(icu::TimeZone::createTimeZone(unicode::wide(timeZone)));
    }

    std::string text(Time time) const
    {
        icu::UnicodeString result;
        const std::lock_guard guard(lock_);
        return unicode::narrow(format_.format(std::floor(time.seconds * 1000), result));
    }

    std::optional<Time> date(std::string_view text) const
    {
        UErrorCode status = U_ZERO_ERROR;
        const std::lock_guard guard(lock_);
        const UDate date = format_.parse(unicode::wide(text), status);
        return U_SUCCESS(status) ? std::optional(Time{date / 1000}) : std::nullopt;
    }

private:
    // Has to stay before `format_`: members are built in this order, and the formatter's
    // constructor writes to it.
    UErrorCode status_ = U_ZERO_ERROR;
    icu::SimpleDateFormat format_;
    mutable std::mutex lock_;
};

std::shared_ptr<const Format> fixedFormat(const std::string& pattern, const std::string& timeZone)
{
    static auto& formats = *new unicode::Cache<Format>;
    // The en_US_POSIX locale keeps digits and names the same whatever the user's language is.
    return formats.get(concat(pattern, "|", timeZone),
        [&] { return std::make_shared<const Format>(unicode::wide(pattern), icu::Locale("en_US_POSIX"), timeZone); });
}

} // namespace

std::string dateText(Time time, std::string_view fields, const Calendar& calendar, const Locale& locale)
{
    static auto& formats = *new unicode::Cache<Format>;
    // The key has to hold all that shapes the format. The calendar's identifier is left out
    // because it is the same for every calendar.
    const std::string key = concat(fields, "|", locale.identifier(), "|", calendar.timeZone());
    const auto make = [&] {
        UErrorCode status = U_ZERO_ERROR;
        icu::Locale known = unicode::resolved(locale);
        // Without this, a locale with another usual calendar, such as Thai in Thailand, would show
        // its own count of years.
        known.setKeywordValue("calendar", calendar.identifier().c_str(), status);
        const std::unique_ptr<icu::DateTimePatternGenerator> patterns(
            icu::DateTimePatternGenerator::createInstance(known, status));
        const icu::UnicodeString pattern =
            patterns ? patterns->getBestPattern(unicode::wide(fields), status) : unicode::wide("y-MM-dd HH:mm");
        return std::make_shared<const Format>(pattern, known, calendar.timeZone());
    };
    return formats.get(key, make)->text(time);
}

FixedDateFormat::FixedDateFormat(std::string pattern, const Calendar& calendar)
    : pattern_(std::move(pattern)), calendar_(calendar)
{}

std::string FixedDateFormat::text(Time time) const { return fixedFormat(pattern_, calendar_.timeZone())->text(time); }

std::optional<Time> FixedDateFormat::date(std::string_view text) const
{
    // Read without a time zone first: a name made elsewhere may hold a time that this zone's clocks skip.
    const std::shared_ptr<const Format> plain = fixedFormat(pattern_, "UTC");
    const std::optional<Time> date = plain->date(text);
    // ICU takes 30 February as a day in March and ignores text after the date; printing the result
    // again exposes both.
    if (!date || plain->text(*date) != text)
        return std::nullopt;
    // A time of 02:30 in the hour that Berlin's clocks skip has passed the check in UTC, and is
    // now moved to 03:00.
    return calendar_.date(Calendar("UTC").fields(*date));
}

} // namespace platform
