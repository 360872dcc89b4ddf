#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/FileVersion.h"
#include "Sources/Health/ThinningRules.h"

#include <vector>

namespace corvane {

/// Why the last backed-up copy of a document is about to go.
struct CopyRisk {
    enum class Kind {
        deleted,     // from this Mac; the backup `since` shows it first
        onlyInCloud, // this Mac has only a placeholder, as have the backups from `since` on
    };

    Kind kind = Kind::deleted;
    BrowseBackup since;
    ThinningRules::Loss loss;
    BrowseBackup lastCopy;            // the newest backup that holds the document's last version
    std::vector<BrowseBackup> heldBy; // every backup that holds or may hold it, oldest first; never empty
    FileVersion version;              // the last one

    friend bool operator==(const CopyRisk&, const CopyRisk&) = default;
};

} // namespace corvane
