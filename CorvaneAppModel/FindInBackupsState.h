#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Versions/BackupFolder.h"

#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <variant>
#include <vector>

namespace corvane {

/// Nothing runs, and only the form is shown.
struct FindForm {
    friend bool operator==(const FindForm&, const FindForm&) = default;
};

struct FindLooking {
    std::optional<BrowseBackup> backup = std::nullopt;              // none while the backup to start in is chosen
    std::optional<BackupObservation::Source> source = std::nullopt; // none until the lister says where it reads

    friend bool operator==(const FindLooking&, const FindLooking&) = default;
};

/// A folder as one backup holds it.
struct FindListing {
    BrowseBackup backup;
    std::string folder;
    BackupFolder contents;                        // sorted by name
    std::vector<BrowseBackup> skipped;            // removed during the lookup, newest first
    std::unordered_set<std::string> notOnThisMac; // names
};

/// Why nothing could be listed.
struct FindProblem {
    enum class Kind {
        folderNotThere,
        onlyInCloud,
        diskNotConnected,
        notReadable,
        failed,
        noBackups, // Time Machine lists none, or its list can't be read
        notOnStartupDisk,
        noBackupLeft, // the backup asked for and all older ones were removed during the lookup
    };

    Kind kind = Kind::failed;
    BrowseBackup backup = {}; // of the first five kinds
    std::string folder = {};  // the one that was looked up
    std::string text = {};    // `failed`

    friend bool operator==(const FindProblem&, const FindProblem&) = default;
};

/// Where a lookup of Find in Backups stands. A listing is shared, since it may hold tens of thousands of entries.
using FindInBackupsState = std::variant<FindForm, FindLooking, std::shared_ptr<const FindListing>, FindProblem>;

} // namespace corvane
