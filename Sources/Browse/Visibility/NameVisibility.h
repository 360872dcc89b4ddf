#pragma once

#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <string_view>

namespace corvane {

/// Whether a changed path is worth keeping when there are too many: a quick answer that looks at names and the user's
/// choices alone, since it is asked of every path that changed.
bool isShownByName(std::string_view path, std::string_view home, const FolderOverrides& overrides);

} // namespace corvane
