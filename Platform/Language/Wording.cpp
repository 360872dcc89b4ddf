#include "Platform/Language/Wording.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Unicode.h"

#include <unicode/brkiter.h>
#include <unicode/listformatter.h>

#include <algorithm>

namespace platform {

std::string listText(const std::vector<std::string>& items, const Locale& locale)
{
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::ListFormatter> format(
        icu::ListFormatter::createInstance(unicode::resolved(locale), status));
    std::vector<icu::UnicodeString> texts(items.size());
    std::transform(items.begin(), items.end(), texts.begin(), unicode::wide);
    icu::UnicodeString result;
    if (format)
        format->format(texts.data(), static_cast<std::int32_t>(texts.size()), result, status);
    return U_SUCCESS(status) ? unicode::narrow(result) : join(items, ", ");
}

std::string capitalized(std::string_view text, const Locale& locale)
{
    UErrorCode status = U_ZERO_ERROR;
    const icu::Locale known = unicode::resolved(locale);
    const icu::UnicodeString all = unicode::wide(text);
    const std::unique_ptr<icu::BreakIterator> characters(icu::BreakIterator::createCharacterInstance(known, status));
    if (U_FAILURE(status) || all.isEmpty())
        return std::string(text);
    characters->setText(all);
    const std::int32_t end = characters->next();
    return unicode::narrow(all.tempSubString(0, end).toUpper(known) + all.tempSubString(end));
}

std::string nonBreaking(std::string_view text)
{
    std::string result;
    result.reserve(text.size());
    for (const char character : text) {
        if (character == ' ')
            result += "\u00A0";
        else
            result += character;
    }
    return result;
}

} // namespace platform
