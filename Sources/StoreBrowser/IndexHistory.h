#pragma once

#include "Sources/Browse/FileHistory.h"
#include "Sources/Index/BackupObservation.h"
#include "Sources/StoreBrowser/IndexedChange.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

class ChangeIndexStore;
class PathBackups;

/// What the change index alone says about one path.
struct IndexHistory {
    /// Nothing in it comes from the live file system or the journal.
    FileHistory history;
    /// The path's newest entry or, where that is newer, the newest change inside the package.
    std::optional<IndexedChange> lastChange;

    /// Must be called inside a read transaction that agrees with the coverage of `backups`. `observations` replace the
    /// stored reads of their backups; those of other paths are ignored.
    static IndexHistory read(ChangeIndexStore& store, PathBackups& backups, const std::string& path, bool isPackage,
        const std::vector<BackupObservation>& observations = {});
};

/// Enters what is at the history's path on this computer now.
void addLiveState(FileHistory& history, const FileLookup& lookup);

} // namespace corvane
