/*
 * Chooses the backup copies to offer for a restore, working only on the values passed in. For a
 * listed change, the copy from before it comes first where there is one, and a newer copy is the
 * alternative. For a version in a file's history, a backup in which it was read goes before the
 * ends of its range. Choices carry marks for how sure the match is.
 */
#include "Sources/Versions/RestorePlanning.h"

#include <algorithm>

namespace corvane {

using Certainty = BrowseChange::Certainty;
using Role = RestoreChoice::Role;

std::vector<RestoreChoice> RestoreOffer::choices() const
{
    std::vector<RestoreChoice> all = others;
    if (primary)
        all.insert(all.begin(), *primary);
    return all;
}

// The history counts only if it is for the change's own path. The first version whose range of
// ids, ends included, holds the backup then decides alone: with a range of 3 to 7, backup 7 takes
// that version's certainty, whatever the change says.
bool RestorePlanning::isInferred(
    const BrowseBackup& backup, const BrowseChange& change, const std::optional<FileHistory>& history, bool fallsBack)
{
    if (history && history->path == change.path) {
        for (const FileVersion& version : history->versions) {
            if (version.firstBackup.id <= backup.id && version.lastBackup.id >= backup.id)
                return version.certainty == Certainty::inferred;
        }
    }
    return fallsBack && change.certainty == Certainty::inferred;
}

RestoreOffer RestorePlanning::offer(const BrowseChange& change, const std::optional<BrowseBackup>& groupBackup,
    const std::optional<FileHistory>& history, const std::optional<BrowseBackup>& previous)
{
    const bool isNearBoundary = change.certainty == Certainty::nearBoundary;
    const auto choice = [&](const BrowseBackup& backup, Role role) {
        // Only the older copies may fall back on the change's certainty. For the others, a history
        // that says nothing leaves the choice unmarked.
        const bool isOlder = role == Role::before || role == Role::lastCopy;
        return RestoreChoice{
            change.path, backup, change.isFolder, role, isInferred(backup, change, history, isOlder), isNearBoundary};
    };

    switch (change.kind) {
    case BrowseChange::Kind::added:
        if (!groupBackup)
            return RestoreOffer::unavailable(RestoreUnavailable::notBackedUpYet);
        return RestoreOffer(choice(*groupBackup, Role::added));
    case BrowseChange::Kind::deleted: {
        if (!change.olderBackup)
            return RestoreOffer::unavailable(RestoreUnavailable::noVersion);
        // The newest backup may have come just before the deletion or just after it.
        std::vector<RestoreChoice> others;
        // The comparison of ids keeps the same backup from being offered twice.
        if (!groupBackup && isNearBoundary && previous && previous->id < change.olderBackup->id)
            others.push_back(choice(*previous, Role::lastCopy));
        return {choice(*change.olderBackup, Role::lastCopy), others};
    }
    case BrowseChange::Kind::modified:
    case BrowseChange::Kind::metadata: break;
    }
    std::vector<RestoreChoice> after;
    if (groupBackup)
        after.push_back(choice(*groupBackup, Role::after));
    // The newer copy is second to the older one, and becomes the primary below only if there is no
    // older one.
    if (change.olderBackup)
        return {choice(*change.olderBackup, Role::before), after};
    if (after.empty())
        return RestoreOffer::unavailable(RestoreUnavailable::notBackedUpYet);
    return RestoreOffer(after.front());
}

namespace {

/// The read backup to restore from: the last one that needs no backup disk, else the last one.
const FileVersion::ReadBackup* bestRead(const FileVersion& version)
{
    if (version.provenance == FileVersion::Provenance::index)
        return nullptr;
    const FileVersion::ReadBackup* best = nullptr;
    bool isQuick = false;
    for (const FileVersion::ReadBackup& read : version.readBackups) {
        const bool isQuickToo = read.source == BackupObservation::Source::localSnapshot ||
                                read.source == BackupObservation::Source::mountedBackup;
        // A quick read replaces any earlier one, but a slow read can't replace a quick one. Slow,
        // quick, slow gives the second; quick, quick gives the later.
        if (read.backup.isThinned || (isQuick && !isQuickToo))
            continue;
        best = &read;
        isQuick = isQuickToo;
    }
    return best;
}

/// Whether the version's last backup surely still holds it.
bool isEndSure(const FileVersion& version)
{
    if (!version.end || version.endCertainty == Certainty::certain)
        return true;
    const auto* deleted = version.ended<FileVersion::Deleted>();
    // A deletion without `in` passes even if its end is only inferred, but not if it is near a
    // boundary.
    return deleted && !deleted->in && version.endCertainty != Certainty::nearBoundary;
}

} // namespace

RestoreOffer RestorePlanning::offerForHistory(const FileVersion& version, const std::string& path, bool isFolder)
{
    if (const FileVersion::ReadBackup* read = bestRead(version))
        return RestoreOffer(RestoreChoice{read->readPath.value_or(path), read->backup, isFolder, Role::version});

    const BrowseBackup& first = version.firstBackup;
    const BrowseBackup& last = version.lastBackup;
    const bool isHeldLater = first.isThinned && last.id != first.id && !last.isThinned;
    // The last backup stands in for a thinned first one only if the version is certain at both
    // ends, as it might otherwise hold different contents. The first is passed along as the backup
    // in which the version appeared.
    if (version.certainty == Certainty::certain && isEndSure(version) && isHeldLater)
        return RestoreOffer(RestoreChoice{path, last, isFolder, Role::version, false, false, first});
    // In all other cases the first backup is offered, even if it is thinned.
    return RestoreOffer(RestoreChoice{path, first, isFolder, Role::version, version.certainty == Certainty::inferred});
}

} // namespace corvane
