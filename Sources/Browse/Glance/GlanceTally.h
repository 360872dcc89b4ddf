#pragma once

#include "Sources/Browse/BrowseBackup.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A folder that stands for several documents of a bar.
struct GlanceFolderTally {
    std::string path;
    std::int64_t documents = 0;
    bool deleted = false;

    friend bool operator==(const GlanceFolderTally&, const GlanceFolderTally&) = default;
};

/// One bar of At a Glance's strip: a backup, with those that were folded into it.
struct GlanceBackupTally {
    BrowseBackup backup;                    // the newest of them
    std::int64_t changed = 0;               // rows: single documents and folders, as the lists would show them
    std::int64_t deleted = 0;               // likewise
    std::vector<GlanceFolderTally> folders; // those among the rows
    std::int64_t backups = 1;               // of one day
    bool isKnown = false;
    bool isPartial = false;
    bool hasFolderChange = false;        // with documents that are not counted
    std::int64_t folded = 0;             // backups that Time Machine has removed since
    std::optional<platform::Time> since; // the date of the kept backup before those

    GlanceBackupTally() = default;
    /// The tally starts as known or unknown, like the backup's changes.
    explicit GlanceBackupTally(BrowseBackup of);

    std::int64_t id() const { return backup.id; }
    platform::Time date() const { return backup.date; }
    std::int64_t total() const { return changed + deleted; }
    /// Documents outside of folders.
    std::int64_t unlistedCount() const { return changed - folderCount(false); }
    std::int64_t unlistedDeletedCount() const { return deleted - folderCount(true); }

    friend bool operator==(const GlanceBackupTally&, const GlanceBackupTally&) = default;

private:
    std::int64_t folderCount(bool ofDeleted) const;
};

} // namespace corvane
