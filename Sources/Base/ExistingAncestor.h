#pragma once

#include <string>

namespace corvane {

/// The path with its links resolved as far down as it exists, so that paths of items that don't exist yet compare with
/// those that do.
std::string resolvingExistingAncestor(const std::string& path);

} // namespace corvane
