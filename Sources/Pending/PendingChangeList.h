#pragma once

#include "Sources/Base/PathSets.h"
#include "Sources/Pending/PendingItem.h"

#include <vector>

namespace corvane {

/// The changes to list, in no order: a folder added or removed as a whole stands for its contents, except for what was
/// moved into it, and a moved item carries its old path.
std::vector<BrowseChange> listPendingChanges(const PathMap<PendingItem>& items);

} // namespace corvane
