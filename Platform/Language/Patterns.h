#pragma once

#include <string>
#include <string_view>

namespace platform {

/// The text with every match of a regular expression replaced, from left to right. Expressions are those of ICU: "(?i)"
/// in front ignores letter case, "(?s)" lets "." match line breaks. An invalid expression, or one that exceeds the work
/// limit, gives an empty text, so a redaction never leaks.
std::string replacingMatches(std::string_view text, std::string_view expression, std::string_view replacement);

/// Escapes the text so that it matches literally.
std::string patternForText(std::string_view text);

} // namespace platform
