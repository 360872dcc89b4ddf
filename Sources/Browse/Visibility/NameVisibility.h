#pragma once

#include "Sources/Browse/Visibility/FolderOverrides.h"

#include <string_view>

namespace corvane {

/// Whether a changed path is worth keeping when there are too many: a fast test of only the names and the user's
/// choices, since it runs for every changed path.
bool isShownByName(std::string_view path, std::string_view home, const FolderOverrides& overrides);

} // namespace corvane
