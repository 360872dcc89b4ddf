/*
 * Answers whether a path was in a backup from a small cache that several threads share. `prefetch`
 * fills it through `lookup_`, while `state` and `isPlaceholder` only read it, so a path that
 * wasn't prefetched is unknown, not absent. The lookup made by `make` reads the matching local
 * snapshot, or else the mounted backup. `lock_` guards `backups_` and is never held during a
 * lookup, which may be slow.
 */
#include "Sources/Backups/Disks/LocalSnapshotContents.h"

#include "Sources/Backups/Disks/MountedBackupContents.h"

#include <algorithm>
#include <cmath>
#include <exception>

namespace corvane {

namespace {

// Picks the snapshot nearest in time and accepts it only if it is less than 1.5 seconds away: one
// at 1.4 seconds matches, one at 1.5 doesn't. A backup without a snapshot date, an empty list and
// a failed listing all give nothing.
std::optional<std::string> snapshotOf(const BackupPoint& backup, LocalSnapshotSource& source)
{
    constexpr double tolerance = 1.5;
    if (!backup.snapshotDate)
        return std::nullopt;
    try {
        const auto distance = [&](const LocalSnapshot& each) { return std::fabs(each.date - *backup.snapshotDate); };
        const std::vector<LocalSnapshot> snapshots = source.snapshots();
        const auto nearest = std::ranges::min_element(snapshots, {}, distance);
        if (nearest != snapshots.end() && distance(*nearest) < tolerance)
            return nearest->name;
    } catch (const std::exception&) {
        // No snapshot can be found now.
    }
    return std::nullopt;
}

} // namespace

std::unique_ptr<LocalSnapshotContents> LocalSnapshotContents::make(
    std::shared_ptr<LocalSnapshotSource> snapshots, Read read)
{
    return std::make_unique<LocalSnapshotContents>(
        [snapshots = std::move(snapshots), read = std::move(read)](
            const BackupPoint& backup, const std::vector<std::string>& paths) -> std::optional<Stats> {
            const std::optional<std::string> snapshot = snapshotOf(backup, *snapshots);
            // The mounted backup is tried only where no snapshot was found. If `read` fails on a
            // snapshot that was found, that failure stands.
            return snapshot ? read(paths, *snapshot) : MountedBackupContents::read(paths, backup);
        });
}

std::optional<ItemState> LocalSnapshotContents::state(const std::string& path, const BackupPoint& backup)
{
    const std::lock_guard guard(lock_);
    const Answer* const answer = find(path, backup.name);
    return answer ? std::optional(answer->state) : std::nullopt;
}

bool LocalSnapshotContents::isPlaceholder(const std::string& path, const BackupPoint& backup)
{
    const std::lock_guard guard(lock_);
    const Answer* const answer = find(path, backup.name);
    // False also for a path that isn't in the cache.
    return answer && answer->isPlaceholder;
}

void LocalSnapshotContents::prefetch(const std::vector<std::string>& paths, const BackupPoint& backup)
{
    // The missing paths are collected under the lock, looked up without it, and stored under it
    // again. Two threads may thus look the same path up at once; the later answer replaces the
    // earlier one.
    std::vector<std::string> unknown;
    {
        const std::lock_guard guard(lock_);
        std::ranges::copy_if(paths, std::back_inserter(unknown),
            [&](const std::string& path) { return find(path, backup.name) == nullptr; });
    }
    if (unknown.empty())
        return;
    const std::optional<Stats> stats = lookup_(backup, unknown);
    // A backup that couldn't be read leaves the cache as it was, so a later call asks again.
    if (!stats)
        return;
    const std::lock_guard guard(lock_);
    Backup& read = use(backup.name);
    // Paths that the lookup left out, or for which `answerOf` gives nothing, stay unknown and are
    // asked for again next time.
    for (const auto& [path, stat] : *stats)
        if (const std::optional<Answer> answer = answerOf(stat))
            read.answers.insert_or_assign(path, *answer);
}

/// A placeholder's content is not in the backup, so neither is the file. What a folder held that was one, nobody knows.
std::optional<LocalSnapshotContents::Answer> LocalSnapshotContents::answerOf(const std::optional<FileStat>& stat)
{
    if (!stat)
        return Answer{ItemState::absent, false};
    if (stat->isDatalessFile())
        return Answer{ItemState::absent, true};
    return stat->isDataless ? std::nullopt : std::optional(Answer{stat->state, false});
}

// The pointer leads into the cache and holds only as long as the lock does.
const LocalSnapshotContents::Answer* LocalSnapshotContents::find(
    const std::string& path, const std::string& backup) const
{
    const auto known = std::ranges::find(backups_, backup, &Backup::name);
    if (known == backups_.end())
        return nullptr;
    const auto answer = known->answers.find(path);
    return answer == known->answers.end() ? nullptr : &answer->second;
}

// Moves the backup to the end, or adds it there. With 8 remembered, a ninth first evicts the front
// one, which was filled longest ago. The reference is good only until `backups_` changes next.
LocalSnapshotContents::Backup& LocalSnapshotContents::use(const std::string& backup)
{
    const auto known = std::ranges::find(backups_, backup, &Backup::name);
    if (known != backups_.end()) {
        // Moves this one entry to the end and keeps the order of the others.
        std::rotate(known, known + 1, backups_.end());
        return backups_.back();
    }
    if (backups_.size() == rememberedBackups)
        backups_.erase(backups_.begin());
    return backups_.emplace_back(Backup{backup, {}});
}

} // namespace corvane
