#pragma once

#include "Sources/Browse/BrowseChange.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"

#include <cstdint>

namespace corvane {

class PathBackups;

/// An entry of a change set on its way into a list. It holds nothing that depends on the list of backups, so it may be
/// cached across requests.
struct IndexedChange {
    BrowseChange change;       // without its `olderBackup`
    std::int64_t olderKey = 0; // of its set; below 1 where the set has no older backup
    bool isCertain = false;    // the entry's own flag, also near a boundary

    static IndexedChange fromEntry(ChangeEntry entry, const ChangeSetRecord& set);

    /// The change as a list shows it, with its older backup.
    BrowseChange shown(PathBackups& backups) const;
};

BrowseChange::Certainty certaintyOf(const ChangeEntry& entry);

} // namespace corvane
