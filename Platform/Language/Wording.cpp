/*
 * Shapes user-visible text by grapheme clusters and locale rules, with ICU doing the segmentation.
 * Text comes in as UTF-8, is cut as UTF-16 at offsets that lie between clusters, and goes back to
 * UTF-8. Where ICU reports an error, the functions fall back to plainer results rather than throw.
 */
#include "Platform/Language/Wording.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Language/Unicode.h"

#include <unicode/brkiter.h>
#include <unicode/listformatter.h>

#include <algorithm>

namespace platform {
namespace {

// Gives the end of each cluster as an offset in UTF-16 units: "e" with a combining accent, then
// "x", gives {2, 3}. On an ICU error the list is empty, so the truncating functions return the
// text whole.
std::vector<std::int32_t> characterEnds(const icu::UnicodeString& text)
{
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::BreakIterator> characters(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    std::vector<std::int32_t> ends;
    if (U_FAILURE(status))
        return ends;
    characters->setText(text);
    for (std::int32_t end = characters->next(); end != icu::BreakIterator::DONE; end = characters->next())
        ends.push_back(end);
    return ends;
}

} // namespace

std::string listText(const std::vector<std::string>& items, const Locale& locale)
{
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::ListFormatter> format(
        icu::ListFormatter::createInstance(unicode::resolved(locale), status));
    std::vector<icu::UnicodeString> texts(items.size());
    std::transform(items.begin(), items.end(), texts.begin(), unicode::wide);
    icu::UnicodeString result;
    // A failed creation leaves `status` at an error, so the items are joined with commas below.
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

std::int64_t characterCount(std::string_view text)
{
    return static_cast<std::int64_t>(characterEnds(unicode::wide(text)).size());
}

std::string truncated(std::string_view text, std::int64_t limit)
{
    const icu::UnicodeString all = unicode::wide(text);
    const std::vector<std::int32_t> ends = characterEnds(all);
    // One cluster of the limit goes to the "…": a limit of 5 keeps 4, and a limit of 1 or less
    // leaves just the "…" of a longer text.
    const auto kept = static_cast<std::size_t>(std::max<std::int64_t>(limit, 1)) - 1;
    if (ends.size() <= kept + 1)
        return std::string(text);
    return unicode::narrow(all.tempSubString(0, kept > 0 ? ends[kept - 1] : 0)) + "…";
}

std::string truncatedInMiddle(std::string_view text, std::int64_t limit)
{
    const icu::UnicodeString all = unicode::wide(text);
    const std::vector<std::int32_t> ends = characterEnds(all);
    const auto most = static_cast<std::size_t>(std::max<std::int64_t>(limit, 1));
    if (ends.size() <= most)
        return std::string(text);
    // With a limit of 6 and 10 clusters, `first` is 3 and `last` is 2; `ends[7]` ends the eighth
    // cluster, so the ninth and tenth follow the "…".
    const std::size_t first = most / 2;
    const std::size_t last = most - first - 1;
    return unicode::narrow(all.tempSubString(0, first > 0 ? ends[first - 1] : 0)) + "…" +
           unicode::narrow(all.tempSubString(ends[ends.size() - last - 1]));
}

std::string nonBreaking(std::string_view text)
{
    std::string result;
    result.reserve(text.size());
    // Going byte by byte works, because in UTF-8 the byte of a space never occurs inside a longer
    // sequence.
    for (const char character : text) {
        if (character == ' ')
            result += "\u00A0";
        else
            result += character;
    }
    return result;
}

} // namespace platform
