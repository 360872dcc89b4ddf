#pragma once

#include "Sources/Base/PathSets.h"
#include "Sources/Pending/PendingItem.h"

#include <vector>

namespace corvane {

/// The changes to list, in no order: a folder that came or went as a whole stands for all that is in it, and what moved
/// knows where it was.
std::vector<BrowseChange> listPendingChanges(const PathMap<PendingItem>& items);

} // namespace corvane
