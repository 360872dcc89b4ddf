#pragma once

#include "Sources/Indexer/ChangeCandidates.h"

namespace corvane {

/// Completes the states of folders that were renamed between the two backups: the old path and the new one share the
/// folder's file ID, so the state of one can be inferred from the other.
void matchFolderRenames(const SetWindow& window, ChangeCandidates& candidates);

/// Adds the last paths of items that were moved into a folder before the folder itself was moved: only their path in
/// the old folder has events. The list is, and stays, in the order of the paths.
void followIntoMovedFolders(const SetWindow& window, ChangeCandidates& candidates);

} // namespace corvane
