#pragma once

#include <string>
#include <string_view>

namespace platform {

/// Without the last grapheme cluster (user-perceived character). The bytes before it stay as they are, also where they
/// are no valid text.
std::string withoutLastCharacter(std::string_view text);

/// The text itself if it has at most `limit` grapheme clusters; else its first `limit` - 1 and "…".
std::string abbreviated(std::string_view text, std::size_t limit);

} // namespace platform
