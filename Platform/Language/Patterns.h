#pragma once

#include <string>
#include <string_view>

namespace platform {

/// The text with every match of a regular expression replaced, from left to right. Expressions are those of ICU: "(?i)"
/// in front ignores letter case, "(?s)" lets "." match line breaks. An expression that is wrong, or too much work on
/// the text, gives an empty text: what was to be hidden never comes through.
std::string replacingMatches(std::string_view text, std::string_view expression, std::string_view replacement);

/// The expression that matches just this text.
std::string patternForText(std::string_view text);

} // namespace platform
