#include "Platform/Foundation/Text.h"

#include "Platform/Foundation/SystemError.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <sys/random.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace platform {
namespace {

bool isASCII(std::string_view text)
{
    for (const char byte : text) {
        if (static_cast<unsigned char>(byte) >= 0x80)
            return false;
    }
    return true;
}

/// The code point at `position`, which moves behind it; negative for an invalid sequence.
UChar32 nextCodePoint(std::string_view bytes, std::size_t& position)
{
    UChar32 point = 0;
    U8_NEXT(bytes.data(), position, bytes.size(), point);
    return point;
}

std::size_t validLength(std::string_view bytes)
{
    std::size_t position = 0;
    while (position < bytes.size()) {
        const std::size_t start = position;
        if (nextCodePoint(bytes, position) < 0)
            return start;
    }
    return position;
}

icu::StringPiece piece(std::string_view text) { return {text.data(), static_cast<std::int32_t>(text.size())}; }

template <class Number>
bool parseWhole(std::string_view text, Number& number)
{
    if (text.size() > 1 && text[0] == '+' && text[1] != '-')
        text.remove_prefix(1);
    Number parsed{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), parsed);
    if (error != std::errc() || end != text.data() + text.size())
        return false;
    number = parsed;
    return true;
}

using Normalizer = const icu::Normalizer2*(UErrorCode&);

std::string normalized(std::string_view text, Normalizer& form)
{
    if (isASCII(text))
        return std::string(text);
    const std::string repaired = repairedUTF8(text);
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* normalizer = form(error);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    if (U_SUCCESS(error))
        normalizer->normalizeUTF8(0, piece(repaired), sink, nullptr, error);
    return U_SUCCESS(error) ? result : repaired;
}

} // namespace

std::string shortestDecimal(double value)
{
    const double size = std::fabs(value);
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
    std::size_t start = text.size();
    std::size_t end = text.size();
    for (std::size_t next = 0; next < text.size();) {
        const std::size_t here = next;
        const UChar32 point = nextCodePoint(text, next);
        if (point >= 0 && u_isUWhiteSpace(point))
            continue;
        start = std::min(start, here);
        end = next;
    }
    return std::string(text.substr(start, end - start));
}

std::string lowercased(std::string_view text)
{
    std::string lower;
    lower.reserve(text.size());
    if (isASCII(text)) {
        for (const char letter : text)
            lower += letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter;
        return lower;
    }
    icu::StringByteSink<std::string> sink(&lower);
    while (!text.empty()) {
        const std::size_t valid = validLength(text);
        UErrorCode error = U_ZERO_ERROR;
        icu::CaseMap::utf8ToLower("", 0, piece(text.substr(0, valid)), sink, nullptr, error);
        text.remove_prefix(valid);
        if (!text.empty()) { // an invalid byte stays as it is, so that different names stay different
            lower += text.front();
            text.remove_prefix(1);
        }
    }
    return lower;
}

bool parseNumber(std::string_view text, std::int64_t& number) { return parseWhole(text, number); }
bool parseNumber(std::string_view text, std::uint64_t& number) { return parseWhole(text, number); }

bool parseNumber(std::string_view text, double& number)
{
    double parsed = 0;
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

std::string composed(std::string_view text) { return normalized(text, icu::Normalizer2::getNFCInstance); }

std::string decomposed(std::string_view text) { return normalized(text, icu::Normalizer2::getNFDInstance); }

std::string newUUID()
{
    unsigned char bytes[16];
    if (getrandom(bytes, sizeof bytes, 0) != sizeof bytes)
        throw SystemError(errno, "cannot get random bytes");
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
