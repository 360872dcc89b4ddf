#include "Platform/Foundation/Text.h"
#include "Platform/Foundation/Unicode/CodePoints.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>

// The functions of Text.h that call into ICU. They have a folder, and so a unity batch, of their own: the machine's
// tools don't use them, and start faster without loading ICU.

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

icu::StringPiece piece(std::string_view text) { return {text.data(), static_cast<std::int32_t>(text.size())}; }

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

std::string composed(std::string_view text) { return normalized(text, icu::Normalizer2::getNFCInstance); }

std::string decomposed(std::string_view text) { return normalized(text, icu::Normalizer2::getNFDInstance); }

} // namespace platform
