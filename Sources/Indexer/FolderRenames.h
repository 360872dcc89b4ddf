#pragma once

#include "Sources/Indexer/ChangeCandidates.h"

namespace corvane {

/// Completes the states of folders that were renamed between the two backups: the old path and the new one share the
/// folder's file ID, so the state of one can be inferred from the other.
void matchFolderRenames(const SetWindow& window, ChangeCandidates& candidates);

/// Events name an item by the path that its folder had at the time. Adds the last paths of items that were moved into a
/// folder before the folder itself was moved, and the first paths of items that left a folder after it was moved. The
/// list is, and stays, in the order of the paths.
void followMovedFolders(const SetWindow& window, ChangeCandidates& candidates);

} // namespace corvane
