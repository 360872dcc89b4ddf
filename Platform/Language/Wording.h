#pragma once

#include "Platform/Language/Locale.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// "a", "a and b", "a, b, and c", as the locale joins them.
std::string listText(const std::vector<std::string>& items, const Locale& locale);

/// With the first grapheme cluster in upper case ("ß" gives "SS"), for a text that begins a sentence.
std::string capitalized(std::string_view text, const Locale& locale);

/// The number of grapheme clusters (user-perceived characters).
std::int64_t characterCount(std::string_view text);

/// At most `limit` grapheme clusters; a longer text ends in "…".
std::string truncated(std::string_view text, std::int64_t limit);
/// Like `truncated`, with the "…" in the middle, so that the end stays readable.
std::string truncatedInMiddle(std::string_view text, std::int64_t limit);

/// With every plain space as a no-break space: the text stays on one line.
std::string nonBreaking(std::string_view text);

} // namespace platform
