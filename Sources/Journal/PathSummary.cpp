/*
 * Folds two summaries of a path into one: the side with the lower first ID gives the first event's
 * fields, the side with the higher last ID the last event's.
 */
#include "Sources/Journal/PathSummary.h"

#include <algorithm>

namespace corvane {

void PathSummary::absorb(const PathSummary& other)
{
    if (other.firstID < firstID) {
        firstID = other.firstID;
        firstKind = other.firstKind;
    }
    if (lastID < other.lastID) {
        lastID = other.lastID;
        lastKind = other.lastKind;
        lastObservedAt = other.lastObservedAt;
        lastSource = other.lastSource;
        // Copied even when empty, because it has to belong to the last event.
        fileID = other.fileID;
    }
    kinds |= other.kinds;
    if (other.firstRenameID && (!firstRenameID || *other.firstRenameID < *firstRenameID)) {
        firstRenameID = other.firstRenameID;
        firstRenameFileID = other.firstRenameFileID;
    }
    if (other.minFileID)
        minFileID = std::min(*other.minFileID, minFileID.value_or(*other.minFileID));
    if (other.maxFileID)
        maxFileID = std::max(*other.maxFileID, maxFileID.value_or(*other.maxFileID));
}

} // namespace corvane
