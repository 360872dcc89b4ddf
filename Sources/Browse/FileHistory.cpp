/*
 * Builds the history of one path from backup reads and answers questions about it. fromBackupReads
 * boils the listed dates and the reads down to one fact for each second, lets PresenceTimeline
 * turn these into versions and presence, and takes over the result. The queries work on those two
 * lists and rely on both being ordered oldest first. The mark steps then adjust the first
 * version's origin and the newest version's end: the cloud step needs a deletion that a backup
 * holds, the pending step a version without an end.
 */
#include "Sources/Browse/FileHistory.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Browse/PresenceTimeline.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace corvane {

using Kind = FileHistory::Presence::Kind;

FileHistory FileHistory::fromBackupReads(
    std::string path, const std::vector<platform::Time>& listed, const std::vector<BackupObservation>& reads)
{
    FileHistory history;
    std::map<std::int64_t, const BackupObservation*> observed; // the last one of each backup counts
    for (const BackupObservation& read : reads) {
        if (read.path != path)
            continue;
        // The map points into `reads`; the facts built below get copies, so no pointer leaves this
        // function.
        observed[read.backupKey] = &read;
        // One read that shows a directory is enough, even if a later read of the same backup
        // replaces it in the map.
        history.isFolder |= read.signature && read.signature->kind == VersionSignature::Kind::directory;
    }
    // Dates within one second become one key, so 10.2 and 10.9 both count as 10. The set also puts
    // the keys in order, oldest first.
    std::set<std::int64_t> keys;
    for (const platform::Time date : listed)
        keys.insert(date.floorSeconds());
    std::vector<PresenceTimeline::Facts> facts;
    for (const std::int64_t key : keys) {
        facts.emplace_back().key = key;
        // Facts exist for listed keys alone, so a read of a backup that is not listed is dropped
        // here.
        if (const auto read = observed.find(key); read != observed.end())
            facts.back().observed = *read->second;
    }
    PresenceTimeline::Result told = PresenceTimeline::resultWithObservations(facts, keys, false);
    history.path = std::move(path);
    history.versions = std::move(told.versions);
    history.presence = std::move(told.presence);
    for (const std::int64_t key : told.unknown)
        history.unknownBackups.push_back(BrowseBackup::forKey(key));
    if (!keys.empty())
        history.oldestBackup = BrowseBackup::forKey(*keys.begin());
    return history;
}

std::string FileHistory::name() const { return platform::paths::lastComponent(path); }

bool FileHistory::isOnlyInCloudOnThisMac() const { return onThisMac.stat() && onThisMac.stat()->isDataless; }

std::vector<BrowseBackup> FileHistory::unreadBackups() const
{
    std::vector<BrowseBackup> unread;
    for (const Presence& entry : presence) {
        // An entry that was read and is still unknown is left out, as is a thinned backup.
        if (entry.kind == Kind::unknown && !entry.observation && !entry.backup.isThinned)
            unread.push_back(entry.backup);
    }
    return unread;
}

bool FileHistory::readBeforeIndexStart() const
{
    return indexStart && std::any_of(presence.begin(), presence.end(), [&](const Presence& entry) {
        return entry.backup.id < indexStart->id && entry.observation && entry.observation->isReadAtPath();
    });
}

bool FileHistory::hasUncomparableRead() const
{
    return std::any_of(presence.begin(), presence.end(), [](const Presence& entry) {
        return entry.observation && entry.observation->state == BackupObservation::State::notComparable;
    });
}

bool FileHistory::existedBeforeOldestBackup() const
{
    if (!oldestBackup || versions.empty())
        return false;
    const FileVersion& first = versions.front();
    // A first version that begins in a later backup, or whose beginning is only inferred, doesn't
    // prove that the path was there before.
    return first.firstBackup.id == oldestBackup->id && first.origin == FileVersion::Origin::existedBefore &&
           first.certainty == BrowseChange::Certainty::certain;
}

std::string FileHistory::pathInBackup(std::int64_t key) const
{
    const bool isCovered = std::any_of(versions.begin(), versions.end(),
        [&](const FileVersion& version) { return version.firstBackup.id <= key && key <= version.lastBackup.id; });
    // Versions are ordered oldest first, so this is the nearest one that begins after the key.
    const auto next = std::find_if(
        versions.begin(), versions.end(), [&](const FileVersion& version) { return version.firstBackup.id > key; });
    // With versions in backups 10 to 20 and 40 to 50, the second moved from /a, key 15 gives the
    // present path, key 30 gives /a and key 60 the present path again.
    return isCovered || next == versions.end() ? path : next->movedFrom.value_or(path);
}

std::optional<FileHistory::Deletion> FileHistory::deletion() const
{
    if (versions.empty())
        return std::nullopt;
    const FileVersion& newest = versions.back();
    // A deletion that no backup holds yet also comes through here, with an empty `in`.
    if (const auto* end = newest.ended<FileVersion::Deleted>())
        return Deletion{end->in, end->at, newest};
    // The version ended when it became a placeholder, so the later deletion is kept beside that
    // end. Only its backup is known, not a time.
    if (newest.ended<FileVersion::OnlyInCloud>() && newest.deletedAfterOnlyInCloud)
        return Deletion{newest.deletedAfterOnlyInCloud, std::nullopt, newest};
    return std::nullopt;
}

std::optional<FileHistory::HeldSpan> FileHistory::heldSpan() const
{
    std::optional<HeldSpan> span;
    for (const Presence& entry : presence) {
        if (entry.kind != Kind::present || entry.backup.isThinned)
            continue;
        // The span starts at the first entry that counts; `last` moves along with each further
        // one. Gaps between them are not counted in `backups`.
        if (!span)
            span.emplace().first = entry.backup;
        span->last = entry.backup;
        ++span->backups;
    }
    if (!span)
        return std::nullopt;
    span->firstIsOldest = oldestBackup && oldestBackup->id == span->first.id;
    span->versions = static_cast<std::int64_t>(versions.size());
    for (const FileVersion& version : versions)
        span->assumed += version.assumedBackups;
    const auto* end = versions.empty() ? nullptr : versions.back().ended<FileVersion::Deleted>();
    // A pending deletion has no backup and leaves this empty, as does one that is not newer than
    // the last backup held.
    if (end && end->in && end->in->id > span->last.id)
        span->goneSince = end->in;
    return span;
}

void FileHistory::markNotIndexedBefore(const std::optional<BrowseBackup>& start)
{
    indexStart = start;
    const bool isUnknownBefore = start && std::any_of(presence.begin(), presence.end(), [&](const Presence& entry) {
        return entry.backup.id < start->id && entry.kind == Kind::unknown && !entry.backup.isThinned;
    });
    // Calling this again without a start, or with nothing unknown before it, clears an earlier
    // mark.
    notIndexedBefore = isUnknownBefore ? start : std::nullopt;
    if (!isUnknownBefore || versions.empty())
        return;
    FileVersion& first = versions.front();
    // Searching from the back finds the last listed backup before the first version.
    const auto before = std::find_if(presence.rbegin(), presence.rend(),
        [&](const Presence& entry) { return entry.backup.id < first.firstBackup.id; });
    const bool wasSeenAbsent = before != presence.rend() && before->kind == Kind::absent;
    // The origin stands only if that backup was seen without the path and the beginning is
    // certain. With 10 unknown, 20 absent and the first version at 30, it stays; were 20 unknown
    // too, the item may have existed before.
    if (!wasSeenAbsent || first.certainty != BrowseChange::Certainty::certain)
        first.origin = FileVersion::Origin::existedBefore;
}

void FileHistory::markOnlyInCloud()
{
    if (!isOnlyInCloudOnThisMac() || versions.empty())
        return;
    FileVersion& newest = versions.back();
    const auto* end = newest.ended<FileVersion::Deleted>();
    // A pending deletion has no backup that could serve as the start of the cloud state.
    if (!end || !end->in)
        return;
    // `end` points into the variant being replaced, so the backup is copied before the assignment
    // destroys it.
    newest.end = FileVersion::OnlyInCloud{BrowseBackup(*end->in)};
    newest.endCertainty = BrowseChange::Certainty::inferred;
}

void FileHistory::markPendingDeletion(
    std::optional<platform::Time> at, bool isApproximate, BrowseChange::Certainty certainty)
{
    // An unknown lookup is not enough; the path must have been found missing. An end that is
    // already set is not overwritten.
    if (onThisMac.kind() != FileLookup::Kind::missing || versions.empty() || versions.back().end)
        return;
    versions.back().end = FileVersion::Deleted{std::nullopt, at};
    versions.back().endCertainty = certainty;
    pendingDeletionAt = at;
    // Without a time there is nothing to be approximate about.
    pendingDeletionIsApproximate = at && isApproximate;
}

} // namespace corvane
