#include "Platform/Language/Characters.h"

#include <unicode/brkiter.h>
#include <unicode/locid.h>
#include <unicode/utext.h>

#include <algorithm>
#include <memory>

namespace platform {

std::string withoutLastCharacter(std::string_view text)
{
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::BreakIterator> characters(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    const std::unique_ptr<UText, decltype(&utext_close)> bytes(
        utext_openUTF8(nullptr, text.data(), static_cast<std::int64_t>(text.size()), &status), &utext_close);
    if (U_SUCCESS(status))
        characters->setText(bytes.get(), status);
    if (U_FAILURE(status))
        return std::string(text.substr(0, text.size() - std::min<std::size_t>(text.size(), 1)));
    characters->last();
    const std::int32_t start = characters->previous();
    return std::string(text.substr(0, start == icu::BreakIterator::DONE ? 0 : static_cast<std::size_t>(start)));
}

} // namespace platform
