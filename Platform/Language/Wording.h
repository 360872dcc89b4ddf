#pragma once

#include "Platform/Language/Locale.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// "a", "a and b", "a, b, and c", as the locale joins them.
std::string listText(const std::vector<std::string>& items, const Locale& locale);

/// With the first character as the reader sees it in upper case ("ß" gives "SS"), for a text that begins a sentence.
std::string capitalized(std::string_view text, const Locale& locale);

/// The number of characters as the reader sees them.
std::int64_t characterCount(std::string_view text);

/// At most so many of them: where the text is longer, its last one is "…".
std::string truncated(std::string_view text, std::int64_t limit);
/// The same with the "…" in the text's middle, so that its end stays readable.
std::string truncatedInMiddle(std::string_view text, std::int64_t limit);

/// With every plain space as a no-break space: the text stays on one line.
std::string nonBreaking(std::string_view text);

} // namespace platform
