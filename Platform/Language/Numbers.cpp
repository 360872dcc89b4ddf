/*
 * Formats numbers, percentages, sizes and durations through ICU. Each public function names a kind
 * of formatter, fetches it from a shared cache or has it built for the locale, and passes the
 * number to `text`. Sizes first pick a unit by their rounded value, so that the number and its
 * unit agree.
 */
#include "Platform/Language/Numbers.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Unicode.h"

#include <unicode/measunit.h>
#include <unicode/numberformatter.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace platform {

namespace {

using icu::number::LocalizedNumberFormatter;
using icu::number::NumberFormatter;
using icu::number::Precision;

// `kind` must contain whatever `make` varies by, such as the number of digits or the unit;
// otherwise two different formatters would share one cache entry.
template <class Make>
std::shared_ptr<const LocalizedNumberFormatter> format(const std::string& kind, const Locale& locale, const Make& make)
{
    static auto& cache = *new unicode::Cache<LocalizedNumberFormatter>;
    return cache.get(concat(kind, "|", locale.identifier()),
        [&] { return std::make_shared<const LocalizedNumberFormatter>(make().locale(unicode::resolved(locale))); });
}

template <class Number>
std::string text(const LocalizedNumberFormatter& formatter, Number number)
{
    UErrorCode status = U_ZERO_ERROR;
    icu::UnicodeString result;
    // Integers keep their own path because a double can't hold each whole number above 2^53.
    if constexpr (std::is_integral_v<Number>)
        result = formatter.formatInt(number, status).toString(status);
    else
        result = formatter.formatDouble(number, status).toString(status);
    // If ICU fails, the bare number still appears, without unit or locale.
    return U_SUCCESS(status) ? unicode::narrow(result) : concat(number);
}

struct ByteUnit {
    double bytes;
    int fractionDigits;
    icu::MeasureUnit (*unit)();
};

// In ascending order, as the search in `unitFor` takes the first that fits.
const std::array byteUnits{
    ByteUnit{1e3, 0, &icu::MeasureUnit::getKilobyte},
    ByteUnit{1e6, 1, &icu::MeasureUnit::getMegabyte},
    ByteUnit{1e9, 2, &icu::MeasureUnit::getGigabyte},
    ByteUnit{1e12, 2, &icu::MeasureUnit::getTerabyte},
    ByteUnit{1e15, 2, &icu::MeasureUnit::getPetabyte},
};

/// The unit in which the size, once rounded, stays below 1,000.
const ByteUnit& unitFor(double size)
{
    // Rounding comes before the comparison: 999,499 bytes stay 999 kB, but 999,500 would round to
    // 1,000 kB and so become 1 MB. The last unit isn't tested but taken as the fallback, so larger
    // sizes stay in petabytes.
    return *std::find_if(byteUnits.begin(), byteUnits.end() - 1, [&](const ByteUnit& unit) {
        const double steps = std::pow(10, unit.fractionDigits);
        return std::nearbyint(size / unit.bytes * steps) / steps < 1000;
    });
}

std::string zeroBytes(const Locale& locale)
{
    const std::string language = unicode::resolved(locale).getLanguage();
    if (language == "en")
        return "Zero kB";
    if (language == "de")
        return "Null kB";
    if (language == "es")
        return "Cero kB";
    // Empty tells the caller to format the zero as a number.
    return "";
}

} // namespace

std::string numberText(std::int64_t number, const Locale& locale)
{
    return text(*format("number", locale, [] { return NumberFormatter::with(); }), number);
}

std::string decimalText(double number, int fractionDigits, const Locale& locale)
{
    const auto formatter = format(concat("decimal ", fractionDigits), locale,
        [&] { return NumberFormatter::with().precision(Precision::fixedFraction(fractionDigits)); });
    return text(*formatter, number);
}

std::string decimalText(double number, const Locale& locale)
{
    const auto formatter =
        format("short decimal", locale, [] { return NumberFormatter::with().precision(Precision::maxFraction(3)); });
    return text(*formatter, number);
}

std::string percentText(double fraction, const Locale& locale)
{
    const auto formatter = format("percent", locale,
        [] { return NumberFormatter::with().unit(icu::MeasureUnit::getPercent()).precision(Precision::integer()); });
    // ICU's percent unit adds the sign without scaling, hence the factor: 0.42 gives "42%", and
    // 0.999 rounds to "100%".
    return text(*formatter, fraction * 100);
}

std::string byteCountText(std::int64_t bytes, const Locale& locale)
{
    if (bytes == 0)
        if (std::string words = zeroBytes(locale); !words.empty())
            return words;
    // Zero is left out so that languages without words for it go on to the units below and show 0
    // in kilobytes.
    if (bytes != 0 && bytes > -1000 && bytes < 1000) {
        const auto formatter = format("bytes", locale, [] {
            return NumberFormatter::with().unit(icu::MeasureUnit::getByte()).unitWidth(UNUM_UNIT_WIDTH_FULL_NAME);
        });
        return text(*formatter, bytes);
    }
    // The conversion precedes the absolute value because the smallest int64 has no positive
    // counterpart. The sign returns in the last line, which divides the original number.
    const ByteUnit& unit = unitFor(std::fabs(static_cast<double>(bytes)));
    const auto formatter = format(concat("bytes ", unit.bytes), locale, [&] {
        return NumberFormatter::with()
            .unit(unit.unit())
            .unitWidth(UNUM_UNIT_WIDTH_SHORT)
            .precision(Precision::maxFraction(unit.fractionDigits));
    });
    return text(*formatter, static_cast<double>(bytes) / unit.bytes);
}

std::string minutesText(double seconds, const Locale& locale)
{
    const auto formatter = format("minutes", locale,
        [] { return NumberFormatter::with().unit(icu::MeasureUnit::getMinute()).unitWidth(UNUM_UNIT_WIDTH_SHORT); });
    // NaN becomes 0, and the clamp keeps infinity and huge values within the range of the cast.
    // Started minutes don't count: 119 seconds give 1.
    const double minutes = std::floor(std::clamp(std::isnan(seconds) ? 0 : seconds, 0.0, 1e15) / 60);
    return text(*formatter, static_cast<std::int64_t>(minutes));
}

} // namespace platform
