/*
 * Shortens texts by whole user-perceived characters. One pass with ICU's break iterator collects
 * the byte offsets at which they begin, and both functions cut at one of those; if ICU fails,
 * every byte counts as a character.
 */
#include "Platform/Language/Characters.h"

#include <unicode/brkiter.h>
#include <unicode/locid.h>
#include <unicode/utext.h>

#include <algorithm>
#include <memory>
#include <vector>

namespace platform {
namespace {

/// The offsets at which the text's grapheme clusters begin; those of its bytes if ICU fails.
std::vector<std::size_t> characterStarts(std::string_view text)
{
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::BreakIterator> characters(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    // ICU reads the view's own bytes here, and its positions are byte offsets in them.
    const std::unique_ptr<UText, decltype(&utext_close)> bytes(
        utext_openUTF8(nullptr, text.data(), static_cast<std::int64_t>(text.size()), &status), &utext_close);
    if (U_SUCCESS(status))
        characters->setText(bytes.get(), status);
    std::vector<std::size_t> starts;
    for (std::size_t start = 0; start < text.size();) {
        starts.push_back(start);
        start = U_SUCCESS(status) ? static_cast<std::size_t>(characters->next()) : start + 1;
    }
    return starts;
}

} // namespace

std::string withoutLastCharacter(std::string_view text)
{
    // An empty text has no starts, so there would be no last one to take.
    return text.empty() ? std::string() : std::string(text.substr(0, characterStarts(text).back()));
}

std::string abbreviated(std::string_view text, std::size_t limit)
{
    const std::vector<std::size_t> starts = characterStarts(text);
    if (starts.size() <= limit)
        return std::string(text);
    // With limit 4, "abcdef" is cut at the fourth start, offset 3, giving "abc…". A limit of 0
    // counts as 1 and leaves just "…".
    return std::string(text.substr(0, starts[std::max<std::size_t>(limit, 1) - 1])) + "…";
}

} // namespace platform
