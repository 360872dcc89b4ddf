#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/MergedBackupList.h"

#include <optional>
#include <vector>

namespace corvane {

/// How the engine learns which backups there are. Calls block and may come from any thread.
class BackupCatalog {
public:
    virtual ~BackupCatalog() = default;

    /// The backups listed now, each with its date and destination. Throws where they can't be read.
    virtual std::vector<BackupPoint> list() = 0;

    /// The list that the last successful `list` was built from.
    virtual std::optional<MergedBackupList> lastList() const = 0;
};

} // namespace corvane
