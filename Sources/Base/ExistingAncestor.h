#pragma once

#include <string>

namespace corvane {

/// The path with symbolic links resolved in its longest existing prefix, so that it can be compared with real paths
/// even before the item exists.
std::string resolvingExistingAncestor(const std::string& path);

} // namespace corvane
