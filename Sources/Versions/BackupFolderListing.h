#pragma once

#include "Sources/Versions/BackupFolder.h"

#include <functional>
#include <string>

namespace corvane {

/// How folders are looked up in backups. Blocks.
class BackupFolderListing {
public:
    virtual ~BackupFolderListing() = default;

    /// `path` is the folder's live path. `progress` is called with the source before the read. Throws `ReadError`.
    virtual BackupFolder listFolder(const std::string& path, const BrowseBackup& backup,
        const BackupFolderEntry::CountsItems& countsItems, const std::function<bool()>& isCancelled,
        const std::function<void(BackupObservation::Source)>& progress) = 0;
};

} // namespace corvane
