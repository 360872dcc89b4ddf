#pragma once

#include <string_view>

namespace platform {

/// Whether a file with this extension may hold plain text: true unless the system knows it as something else, such as a
/// picture or a document with formats. Given in lower case, without its dot; without one a file may hold anything.
bool mayHoldText(std::string_view extension);

} // namespace platform
