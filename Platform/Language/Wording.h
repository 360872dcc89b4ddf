#pragma once

#include "Platform/Language/Locale.h"

#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// "a", "a and b", "a, b, and c", as the locale joins them.
std::string listText(const std::vector<std::string>& items, const Locale& locale);

/// With the first character as the reader sees it in upper case ("ß" gives "SS"), for a text that begins a sentence.
std::string capitalized(std::string_view text, const Locale& locale);

/// With every plain space as a no-break space: the text stays on one line.
std::string nonBreaking(std::string_view text);

} // namespace platform
