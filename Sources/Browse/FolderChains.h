#pragma once

#include <string_view>
#include <vector>

namespace corvane {

// The folders returned here are views into the path, and are valid only as long as it is.

/// The folders below `base` down to `last`, which is among them; none where `last` does not lie below `base`.
std::vector<std::string_view> foldersBelow(std::string_view base, std::string_view last);

} // namespace corvane
