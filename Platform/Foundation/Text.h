#pragma once

#include <charconv>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace platform {

/// A double in the shortest decimal form that reads back as the same number, always with a fraction: "10.0", "2.5".
std::string shortestDecimal(double value);

/// What `concat` makes of one piece: texts as they are, whole numbers in decimal, doubles by `shortestDecimal`.
inline void appendPiece(std::string& text, std::string_view piece) { text += piece; }
inline void appendPiece(std::string& text, char piece) { text += piece; }
template <class Number>
requires(std::is_arithmetic_v<Number> && !std::is_same_v<Number, char> &&
         !std::is_same_v<Number, bool>) void appendPiece(std::string& text, Number number)
{
    if constexpr (std::is_floating_point_v<Number>) {
        text += shortestDecimal(number);
    } else {
        char digits[24];
        text.append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
    }
}

/// Joins texts and numbers: concat("tmutil ", verb, " exited ", code).
template <class... Pieces>
std::string concat(const Pieces&... pieces)
{
    std::string text;
    (appendPiece(text, pieces), ...);
    return text;
}

std::vector<std::string> split(std::string_view text, char separator);
std::string join(const std::vector<std::string>& pieces, std::string_view separator);

/// Without white space and line breaks at both ends.
std::string trimmed(std::string_view text);

/// The text in lower case, by the rules of Unicode (no locale).
std::string lowercased(std::string_view text);

/// The whole text as a whole number or a decimal number (C locale, nothing before or after it).
bool parseNumber(std::string_view text, std::int64_t& number);
bool parseNumber(std::string_view text, std::uint64_t& number);
bool parseNumber(std::string_view text, double& number);

/// Bytes as valid UTF-8: each invalid sequence becomes U+FFFD. For what is shown; stored names keep their bytes.
std::string repairedUTF8(std::string_view bytes);
bool isValidUTF8(std::string_view bytes);

/// The canonical composed form (NFC), for texts that people typed. Invalid bytes are repaired first.
std::string composed(std::string_view text);
/// The canonical decomposed form (NFD), in which some systems keep names.
std::string decomposed(std::string_view text);

/// A new random UUID: 36 characters, upper-case hexadecimal with hyphens.
std::string newUUID();

/// FNV-1a, 64 and 32 bits.
std::uint64_t fnv1a64(std::string_view bytes);
std::uint32_t fnv1a32(std::string_view bytes);

} // namespace platform
