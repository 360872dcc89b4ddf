/*
 * Builds the shown text from a key, its values and, where there is one, a translation. A
 * translation is filled first; if its placeholders don't fit the values, the English words are
 * filled instead, and if those don't fit either they appear unfilled. The parsing works on views
 * of the format and appends to one result, so inserted values are never scanned for placeholders.
 */
#include "Platform/Language/LocalizableText.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Numbers.h"

#include <charconv>

namespace platform {

namespace {

using Value = LocalizableText::Value;

/// One placeholder, read from the text that follows its percent sign.
struct Placeholder {
    std::size_t position = 0; // from 1; 0: the next value in turn
    bool isNumber = false;
    std::size_t length = 0;
};

// Reads "2$@" as position 2, a text, length 3. Digits without "$", as in "5 items", are refused,
// and so is an empty rest after a lone percent sign at the end.
std::optional<Placeholder> readPlaceholder(std::string_view text)
{
    Placeholder found;
    if (const std::size_t digits = text.find_first_not_of("0123456789"); digits > 0) {
        if (digits == std::string_view::npos || text[digits] != '$')
            return std::nullopt;
        const char* end = text.data() + digits;
        // Position 0 is refused because it stands for "next in turn" in the struct; a number too
        // large for the type fails as well.
        if (std::from_chars(text.data(), end, found.position).ec != std::errc() || found.position == 0)
            return std::nullopt;
        found.length = digits + 1;
    }
    const std::string_view kind = text.substr(found.length);
    found.isNumber = kind.starts_with("lld");
    if (!found.isNumber && !kind.starts_with("@"))
        return std::nullopt;
    found.length += found.isNumber ? 3 : 1;
    return found;
}

/// Spanish contracts "de el" to "del" and "a el" to "al". Only a date's article, which is followed by a no-break
/// space, is contracted: a file that is named "el plan" keeps its name.
void appendValue(std::string& text, std::string_view value, const Locale& locale)
{
    const bool endsInPreposition = text.ends_with(" de ") || text.ends_with(" a ");
    if (endsInPreposition && value.starts_with("el\u00A0") && locale.language() == "es") {
        // Dropping the space and the "e" joins the rest: "la copia de " and "el 8 oct" give "la
        // copia del 8 oct".
        text.pop_back();
        value.remove_prefix(1);
    }
    text += value;
}

} // namespace

std::optional<std::string> fillPlaceholders(
    std::string_view format, const std::vector<Value>& values, const Locale& locale)
{
    std::string result;
    std::size_t next = 0;
    while (true) {
        const std::size_t sign = std::min(format.find('%'), format.size());
        result += format.substr(0, sign);
        if (sign == format.size())
            return result;
        format.remove_prefix(sign + 1);
        if (format.starts_with('%')) {
            result += '%';
            format.remove_prefix(1);
            continue;
        }
        const std::optional<Placeholder> placeholder = readPlaceholder(format);
        if (!placeholder)
            return std::nullopt;
        // Numbered placeholders don't advance `next`: in "%2$@ %@" the second one takes the first
        // value.
        const std::size_t index = placeholder->position > 0 ? placeholder->position - 1 : next++;
        // The kinds must agree before std::get below, which would throw on the wrong one.
        if (index >= values.size() || std::holds_alternative<std::int64_t>(values[index]) != placeholder->isNumber)
            return std::nullopt;
        if (placeholder->isNumber)
            result += numberText(std::get<std::int64_t>(values[index]), locale);
        else
            appendValue(result, repairedUTF8(std::get<std::string>(values[index])), locale);
        format.remove_prefix(placeholder->length);
    }
}

std::uint64_t LocalizableText::count() const
{
    for (const Value& value : values_)
        if (const auto* number = std::get_if<std::int64_t>(&value))
            return *number < 0 ? -static_cast<std::uint64_t>(*number) : static_cast<std::uint64_t>(*number);
    return 0;
}

std::string LocalizableText::english(const Locale& locale) const
{
    // The count has no sign, so -1 takes the singular and 0 the plural. A key with plural words
    // but no number among its values counts as 0, hence plural.
    const bool isPlural = !key_.englishPlural.empty() && count() != 1;
    const std::string_view words = isPlural ? key_.englishPlural : key_.english;
    return fillPlaceholders(words, values_, locale).value_or(std::string(words));
}

std::string LocalizableText::translated(std::string_view translation, const Locale& locale) const
{
    const std::optional<std::string> text = fillPlaceholders(translation, values_, locale);
    return text ? *text : english(locale);
}

} // namespace platform
