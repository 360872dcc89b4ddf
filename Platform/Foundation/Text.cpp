/*
 * Helpers for UTF-8 text: numbers to and from decimal, splitting and joining, trimming, repair,
 * UUIDs and hashes. Most work on views and return new strings. The number parsers share one
 * template that takes the whole text or nothing, and trimming and repair step through the text by
 * code points.
 */
#include "Platform/Foundation/Text.h"

#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Unicode/CodePoints.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <sys/random.h>

namespace platform {
namespace {

/// Unicode's White_Space property.
bool isWhiteSpace(UChar32 point)
{
    constexpr std::u32string_view others = U" \x85\u00A0\u1680\u2028\u2029\u202F\u205F\u3000";
    return (point >= '\t' && point <= '\r') || (point >= 0x2000 && point <= 0x200A) ||
           others.find(static_cast<char32_t>(point)) != others.npos;
}

template <class Number>
bool parseWhole(std::string_view text, Number& number)
{
    // `std::from_chars` accepts no leading '+', so one is dropped. "+-5" keeps its plus and
    // therefore fails. On failure `number` is left untouched.
    if (text.size() > 1 && text[0] == '+' && text[1] != '-')
        text.remove_prefix(1);
    Number parsed{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), parsed);
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    number = parsed;
    return true;
}

} // namespace

std::string shortestDecimal(double value)
{
    const double size = std::fabs(value);
    // Zero and sizes from 0.0001 up to, but not including, 1e16 are written plainly: 10 gives "10"
    // and then "10.0", while 1e16 gives "1e+16". Infinities and NaN fail these comparisons and
    // take the scientific branch, which writes them by name.
    const bool isPlain = size == 0 || (size >= 1e-4 && size < 1e16);
    char digits[64];
    const auto format = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
    std::string text(digits, std::to_chars(digits, digits + sizeof digits, value, format).ptr);
    if (isPlain && text.find('.') == std::string::npos)
        text += ".0";
    return text;
}

std::vector<std::string> split(std::string_view text, char separator)
{
    std::vector<std::string> pieces;
    std::size_t start = 0;
    // There is one piece more than there are separators: "a,,b" gives "a", "" and "b", and an
    // empty text gives one empty piece.
    for (std::size_t end = 0; (end = text.find(separator, start)) != std::string_view::npos; start = end + 1)
        pieces.emplace_back(text.substr(start, end - start));
    pieces.emplace_back(text.substr(start));
    return pieces;
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator)
{
    std::string text;
    for (std::size_t index = 0; index < pieces.size(); ++index) {
        if (index > 0)
            text += separator;
        text += pieces[index];
    }
    return text;
}

std::string trimmed(std::string_view text)
{
    // Both start at the end, so a text of white space only gives an empty result. In " a b ", 'a'
    // sets the range to 1–2 and 'b' extends it to 1–4, which keeps the inner blank.
    std::size_t start = text.size();
    std::size_t end = text.size();
    for (std::size_t next = 0; next < text.size();) {
        const std::size_t here = next;
        const UChar32 point = nextCodePoint(text, next);
        if (isWhiteSpace(point))
            continue;
        start = std::min(start, here);
        end = next;
    }
    return std::string(text.substr(start, end - start));
}

bool parseNumber(std::string_view text, std::int64_t& number) { return parseWhole(text, number); }
bool parseNumber(std::string_view text, std::uint64_t& number) { return parseWhole(text, number); }

bool parseNumber(std::string_view text, double& number)
{
    double parsed = 0;
    // `std::from_chars` also reads "inf" and "nan"; the second test refuses them.
    if (!parseWhole(text, parsed) || !std::isfinite(parsed))
        return false;
    number = parsed;
    return true;
}

std::string repairedUTF8(std::string_view bytes)
{
    std::string text;
    text.reserve(bytes.size());
    while (!bytes.empty()) {
        // Each round copies the valid start and replaces the bad sequence after it.
        // `nextCodePoint` must move `invalid` forward, or the loop would not end.
        const std::size_t valid = validLength(bytes);
        text += bytes.substr(0, valid);
        bytes.remove_prefix(valid);
        if (!bytes.empty()) {
            std::size_t invalid = 0;
            nextCodePoint(bytes, invalid);
            bytes.remove_prefix(invalid);
            text += "\uFFFD";
        }
    }
    return text;
}

bool isValidUTF8(std::string_view bytes) { return validLength(bytes) == bytes.size(); }

std::string newUUID()
{
    unsigned char bytes[16];
    if (getrandom(bytes, sizeof bytes, 0) != sizeof bytes)
        throw SystemError(errno, "cannot get random bytes");
    // Marks a version 4 UUID: the high half of byte 6 becomes 4, and the top two bits of byte 8
    // become 10, so FF turns into BF.
    bytes[6] = static_cast<unsigned char>((bytes[6] & 0x0f) | 0x40);
    bytes[8] = static_cast<unsigned char>((bytes[8] & 0x3f) | 0x80);
    std::string text;
    for (int index = 0; index < 16; ++index) {
        if (index == 4 || index == 6 || index == 8 || index == 10)
            text += '-';
        text += "0123456789ABCDEF"[bytes[index] >> 4];
        text += "0123456789ABCDEF"[bytes[index] & 15];
    }
    return text;
}

std::uint64_t fnv1a64(std::string_view bytes)
{
    std::uint64_t hash = 0xcbf29ce484222325;
    // The cast keeps bytes from 0x80 up from being sign-extended, which would flip the upper bits
    // of the hash. An empty text returns the starting value.
    for (const char byte : bytes)
        hash = (hash ^ static_cast<unsigned char>(byte)) * 0x100000001b3;
    return hash;
}

std::uint32_t fnv1a32(std::string_view bytes)
{
    std::uint32_t hash = 0x811c9dc5;
    for (const char byte : bytes)
        hash = (hash ^ static_cast<unsigned char>(byte)) * 0x01000193;
    return hash;
}

} // namespace platform
