#pragma once

#include "Sources/Indexer/ChangeCandidates.h"

namespace corvane {

/// Completes the states of folders that were renamed between the two backups: the old path and the new one share the
/// folder's file ID, so the state of one can be inferred from the other.
void matchFolderRenames(const SetWindow& window, ChangeCandidates& candidates);

} // namespace corvane
