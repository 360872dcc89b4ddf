#pragma once

#include "Platform/Database/Database.h"
#include "Sources/Base/PathTree.h"

namespace corvane {

/// Whether a complete set says that something strictly below the path was added, removed or modified. A package with
/// such contents counts as changed itself.
bool subtreeHasChanges(platform::Database& database, PathTree::ID folder);

} // namespace corvane
