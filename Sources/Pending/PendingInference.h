#pragma once

#include "Sources/Backups/FileLookup.h"
#include "Sources/Journal/PathSummary.h"
#include "Sources/Pending/EventTimeMap.h"
#include "Sources/Pending/PendingBoundary.h"
#include "Sources/Pending/PendingItem.h"

#include <optional>

namespace corvane {

/// What is known of one path that changed since the newest backup. The events tell what happened, but not always what
/// the backup holds.
struct PendingEvidence {
    PathSummary events;
    std::optional<RenameHalf> rename; // where the first event is one and its other side was found
    bool isInsideCreated = false;     // a folder around it was created since the backup
    bool isInsideMoved = false;       // a folder around it was moved, so the backup may have the item elsewhere
    bool isReplaced = false;          // a folder that was moved itself, or has taken the place of one that was
    FileLookup now = FileLookup::unknown();
    /// The item in the backup, once it was looked up there; the inner optional is empty if the item is absent.
    std::optional<std::optional<FileStat>> inBackup;
};

struct PendingConclusion {
    std::optional<PendingItem> item; // nothing: there is no change to show
    bool needsFact = false;          // a look into the backup would tell more
};

PendingConclusion concludePending(const PendingEvidence& evidence, const PendingBoundary& boundary,
    const SharedOptional<BrowseBackup>& newest, const EventTimeMap& clock);

} // namespace corvane
