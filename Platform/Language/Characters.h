#pragma once

#include <string>
#include <string_view>

namespace platform {

/// Without the last character as the reader sees it, accents and all. The bytes before it stay as they are, also where
/// they are no valid text.
std::string withoutLastCharacter(std::string_view text);

} // namespace platform
