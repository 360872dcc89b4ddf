#pragma once

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Time.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Index/BackupObservation.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// An item of a folder as it was in a backup.
struct BackupFolderEntry {
    enum class Kind { file, folder, package, symlink, other };
    friend constexpr auto caseNames(Kind)
    {
        return std::to_array<std::string_view>({"file", "folder", "package", "symlink", "other"});
    }

    std::string name;
    Kind kind = Kind::file;
    std::optional<std::int64_t> size; // in bytes; not of folders and packages
    platform::Time modified;
    std::optional<std::int64_t> itemCount;     // of a folder whose items were counted, without the hidden ones
    std::optional<VersionSignature> signature; // of files and links that the backup really holds
    bool isOnlyInCloud = false;

    /// The item's path when `folder` is the folder's.
    std::string path(const std::string& folder) const;
    /// The entry as an observation of that backup, if it can distinguish versions.
    std::optional<BackupObservation> observation(const std::string& folder, const BrowseBackup& backup,
        BackupObservation::Source source, platform::Time readAt) const;

    using CountsItems = std::function<bool(const std::string& name)>;
    /// The items of a folder, in no order. Counting opens every subfolder, so only the first hundred are counted, and
    /// of those the ones that `countsItems` wants. Throws `ReadError`.
    static std::vector<BackupFolderEntry> entries(
        const std::string& folder, const CountsItems& countsItems, const std::function<bool()>& isCancelled);

    friend bool operator==(const BackupFolderEntry&, const BackupFolderEntry&) = default;
};

/// A folder as it was in a backup.
struct BackupFolder {
    std::vector<BackupFolderEntry> entries; // in no order until `sortByName`
    BackupObservation::Source source = BackupObservation::Source::backupDisk;

    /// `path` is the folder's place in the mounted backup. Throws `ReadError`.
    static BackupFolder read(const std::string& path, const platform::FileInfo& info,
        const std::function<bool()>& isCancelled, const BackupFolderEntry::CountsItems& countsItems,
        BackupObservation::Source source);

    /// Sorts the entries as a file manager does. This is slow for a large folder, so it is done once and filtering
    /// keeps it.
    void sortByName();
    /// The entries without the hidden ones, unless the text asks for one by beginning with a dot.
    std::vector<const BackupFolderEntry*> visibleEntries(const std::string& typedName) const;
    /// The visible ones whose names hold the text.
    std::vector<const BackupFolderEntry*> filteredEntries(const std::string& typedName) const;

    friend bool operator==(const BackupFolder&, const BackupFolder&) = default;
};

} // namespace corvane
