#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Language/Calendar.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Versions/BackupFolderListing.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Finds a folder in the backups: from the one that stands for a moment to older ones, until one can be listed.
struct FolderLookup {
    using Backups = std::vector<BrowseBackup>;

    /// When the user last saw the missing item.
    struct Start {
        enum class Kind { recently, yesterday, lastWeek, lastMonth, onDate };

        Kind kind = Kind::recently;
        platform::Time date; // `onDate`: some time of that day

        friend bool operator==(const Start&, const Start&) = default;
    };

    struct Outcome {
        enum class Kind {
            listed,
            folderNotThere,
            onlyInCloud,
            noBackupLeft, // no backup is left to look into
            diskNotConnected,
            notReadable, // permission denied
            cancelled,
            failed,
        };

        Kind kind = Kind::noBackupLeft;
        std::optional<BrowseBackup> backup; // the one that gave the answer
        std::optional<BackupFolder> folder; // `listed`
        Backups skipped;                    // no longer there, newest first
        std::string text;                   // `failed`

        friend bool operator==(const Outcome&, const Outcome&) = default;
    };

    /// One for each second that has backups, oldest first.
    static Backups backupKeys(const std::vector<platform::Time>& listed);
    /// The newest backup of that day or before it; the oldest one where there is none.
    static std::optional<BrowseBackup> chooseBackup(
        const Start& start, Backups backups, platform::Time now, const platform::Calendar& calendar);
    /// The next older one that still exists.
    static std::optional<BrowseBackup> nearestBackup(const BrowseBackup& backup, const Backups& backups);
    /// Folders on other disks are in no backup.
    static bool isOnStartupDisk(const std::string& path);

    using Progress = std::function<void(const BrowseBackup&, BackupObservation::Source)>;
    /// Blocks and never throws.
    static Outcome look(const std::string& folder, const BrowseBackup& start, const Backups& backups,
        BackupFolderListing& lister, const BackupFolderEntry::CountsItems& countsItems,
        const std::function<bool()>& isCancelled, const Progress& progress);
};

} // namespace corvane
