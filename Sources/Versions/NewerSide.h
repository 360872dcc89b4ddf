#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/FileLookup.h"
#include "Sources/Backups/VersionSource.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/FileHistory.h"

#include <optional>

namespace corvane {

/// What stands on the newer side when a version is compared.
struct NewerSide {
    enum class Kind {
        macNow,          // the file on this computer
        backup,          // the backup's own copy
        macSameAsBackup, // the file on this computer, which holds the same as that copy
    };

    /// `backup` is the one whose version belongs there. `source` and `exactSnapshotDate` describe that backup;
    /// `clicked`: the user asked for that copy.
    static NewerSide decide(const BrowseBackup& backup, const VersionSource& source,
        std::optional<platform::Time> exactSnapshotDate, bool clicked, const FileLookup& onThisMac,
        const std::optional<FileHistory>& history);

    Kind kind = Kind::macNow;
    bool changedSince = false; // `macNow`: it is known to have changed since the backup

    friend bool operator==(const NewerSide&, const NewerSide&) = default;
};

} // namespace corvane
