/*
 * Answers questions about a loaded history without changing it. The results point into that
 * history, so they last only as long as its vectors stay unchanged.
 */
#include "Corvane/Browser/History/HistoryLookups.h"

#include <algorithm>

namespace corvane {

const FileVersion* versionInBackup(const FileHistory& history, std::int64_t backupID)
{
    const auto found = std::ranges::find_if(history.versions,
        [&](const FileVersion& version) { return version.id() <= backupID && backupID <= version.lastBackup.id; });
    return found == history.versions.end() ? nullptr : &*found;
}

std::span<const BrowseBackup> unknownBackupsBetween(const FileHistory& history, std::int64_t after, std::int64_t before)
{
    const std::vector<BrowseBackup>& unknown = history.unknownBackups;
    // Relies on ascending ids. With unknown backups 3, 5 and 7, the bounds 3 and 7 give only 5.
    // The second search starts at `first`, so reversed bounds give an empty span.
    const auto first = std::ranges::upper_bound(unknown, after, {}, &BrowseBackup::id);
    return {first, std::ranges::lower_bound(first, unknown.end(), before, {}, &BrowseBackup::id)};
}

bool isMissingAfterOnlyInCloud(const FileHistory& history, const FileVersion& version)
{
    return version.id() == history.versions.back().id() && version.ended<FileVersion::OnlyInCloud>() &&
           !version.deletedAfterOnlyInCloud && history.onThisMac.kind() == FileLookup::Kind::missing;
}

} // namespace corvane
