#pragma once

#include <string_view>
#include <vector>

namespace corvane {

// Folders named by parts of a path: they live as long as its text.

/// The folders below `base` down to `last`, which is among them; none where `last` does not lie below `base`.
std::vector<std::string_view> foldersBelow(std::string_view base, std::string_view last);

} // namespace corvane
