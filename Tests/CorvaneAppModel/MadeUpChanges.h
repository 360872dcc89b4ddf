#pragma once

#include "Sources/Browse/ChangeGroup.h"

#include <string>
#include <vector>

/// Changes and groups for tests of the change list. A backup is named by its id; without one a change is pending.
namespace corvane::madeUp {

using Backup = std::optional<std::int64_t>;
inline constexpr Backup pending = std::nullopt;

inline BrowseChange change(Backup backup, std::string path) { return {.path = std::move(path), .backupID = backup}; }

inline BrowseChange hiddenChange(Backup backup, std::string path)
{
    BrowseChange made = change(backup, std::move(path));
    made.hidden = HiddenReason{HiddenReason::Kind::dotName, made.path};
    return made;
}

/// The files "file 100000", "file 100001", … of a folder.
inline std::vector<BrowseChange> changesIn(Backup backup, const std::string& folder, int count, bool isHidden = false)
{
    std::vector<BrowseChange> changes;
    for (int number = 100'000; number < 100'000 + count; ++number)
        changes.push_back((isHidden ? hiddenChange : change)(backup, folder + "/file " + std::to_string(number)));
    return changes;
}

inline ChangeGroup::Header header(Backup backup)
{
    return backup ? ChangeGroup::Header(BrowseBackup::forKey(*backup, BackupTrust::exact)) : NotBackedUpYet{};
}

/// Its Hidden section has `hiddenCount` changes, none of them loaded.
inline ChangeGroup group(Backup backup, std::vector<BrowseChange> changes = {}, std::int64_t hiddenCount = 0,
    std::vector<FolderRow> packages = {})
{
    return {header(backup), BackupTrust::exact, std::move(changes), std::move(packages),
        HiddenSection({.changed = hiddenCount})};
}

} // namespace corvane::madeUp
