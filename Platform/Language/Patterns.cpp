/*
 * Replaces matches of ICU expressions in UTF-8 text and escapes plain text for use in such
 * expressions. The text is converted to UTF-16 for matching and the result back again.
 */
#include "Platform/Language/Patterns.h"

#include "Platform/Language/Unicode.h"

#include <unicode/regex.h>

#include <cctype>

namespace platform {
namespace {

/// With "\" in front of each of these characters.
template <class Condition>
std::string escaping(std::string_view text, const Condition& isSpecial)
{
    std::string escaped;
    for (const char character : text) {
        if (isSpecial(character))
            escaped += '\\';
        escaped += character;
    }
    return escaped;
}

} // namespace

std::string replacingMatches(std::string_view text, std::string_view expression, std::string_view replacement)
{
    const icu::UnicodeString input = unicode::wide(text);
    // ICU reads "$1" in a replacement as a group and "\" as an escape; with both escaped, "$5" is
    // inserted as it stands.
    const icu::UnicodeString literal =
        unicode::wide(escaping(replacement, [](char character) { return character == '$' || character == '\\'; }));
    UErrorCode status = U_ZERO_ERROR;
    // The matcher refers to `input` rather than copying it, so that string must outlive it.
    icu::RegexMatcher matcher(unicode::wide(expression), input, 0, status);
    const icu::UnicodeString replaced = matcher.replaceAll(literal, status);
    return U_SUCCESS(status) ? unicode::narrow(replaced) : "";
}

std::string patternForText(std::string_view text)
{
    return escaping(text, [](char character) {
        const auto byte = static_cast<unsigned char>(character);
        // Letters and digits stay bare because "\d" or "\b" would gain a meaning. Bytes from 0x80
        // are parts of UTF-8 sequences, which a backslash would break up. "a.b" gives "a\.b".
        return byte < 0x80 && !std::isalnum(byte);
    });
}

} // namespace platform
