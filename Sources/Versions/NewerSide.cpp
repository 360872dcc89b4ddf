/*
 * Decides what a backup's version is compared with: the backup's own copy if a local snapshot has
 * it or the user asked for it, otherwise the file on this computer. That file counts as equal to
 * the copy only if both its times and the history support this; any missing fact leads to
 * `macNow`.
 */
#include "Sources/Versions/NewerSide.h"

#include <algorithm>

namespace corvane {

using platform::Time;

namespace {

/// Whether the last version that is known is the backup's and still the current one.
bool isCurrentVersion(const BrowseBackup& backup, const FileHistory& history)
{
    if (history.versions.empty() || history.changedSinceLastBackup == true)
        return false;
    const FileVersion& last = history.versions.back();
    // A last version seen in backups 3 to 7 covers backup 5 but not 8, and an `end` rules it out.
    return last.firstBackup.id <= backup.id && backup.id <= last.lastBackup.id && !last.end;
}

} // namespace

NewerSide NewerSide::decide(const BrowseBackup& backup, const VersionSource& source,
    std::optional<Time> exactSnapshotDate, bool clicked, const FileLookup& onThisMac,
    const std::optional<FileHistory>& history)
{
    using Source = VersionSource::Kind;
    if (source.kind == Source::localSnapshot || (source.kind == Source::backup && clicked))
        return {Kind::backup};

    const bool hasLaterVersion =
        history && std::any_of(history->versions.begin(), history->versions.end(),
                       [&](const FileVersion& version) { return version.firstBackup.id > backup.id; });
    const std::optional<FileStat>& found = onThisMac.stat();
    const FileStat* const file = found && found->state == ItemState::file && !found->isDataless ? &*found : nullptr;

    // Both times must fit: with a snapshot at 100, a ctime of 120 fails even if the mtime is 90.
    if (file && file->ctime && exactSnapshotDate && history && !hasLaterVersion && isCurrentVersion(backup, *history) &&
        std::max(*file->ctime, file->mtime) <= *exactSnapshotDate)
        return {Kind::macSameAsBackup};
    // False means only that no change is known, as without history or a file there is nothing to
    // tell by.
    const bool changed =
        hasLaterVersion || (history && history->changedSinceLastBackup == true) || (file && file->mtime > backup.date);
    return {Kind::macNow, changed};
}

} // namespace corvane
