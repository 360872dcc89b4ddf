/*
 * Chooses where a backup's version of an item is read from, a local snapshot or the backup itself,
 * and sends reads, restores, listings and stats there through one shared reader. The choice rests
 * on two look-ups, the snapshot list and the stored backups, which are remembered for a short
 * while under one lock. When one of these operations finds its snapshot gone, the remembered list
 * is dropped, so that the next choice starts from a new one.
 */
#include "Sources/Versions/LiveVersionProvider.h"

#include "Platform/Foundation/Placeholders.h"
#include "Sources/Backups/Disks/MountedBackupContents.h"
#include "Sources/Base/EpochKey.h"

#include <algorithm>
#include <cmath>

namespace corvane {

using platform::Time;
using Source = VersionSource::Kind;

namespace {

constexpr double rememberedFor = 30; // seconds

} // namespace

LiveVersionProvider::LiveVersionProvider(
    std::shared_ptr<VersionReader> reader, Inputs inputs, std::shared_ptr<RestoreLedger> restoreLedger)
    : reader_(std::move(reader)), inputs_(std::move(inputs)), restoreLedger_(std::move(restoreLedger))
{}

std::vector<LocalSnapshot> LiveVersionProvider::snapshotList()
{
    // The mutex isn't recursive: the inputs called under it must not come back to a method that
    // takes it.
    const Guard guard(lock_);
    if (!snapshotList_ || !isFresh(snapshotList_->at)) {
        std::vector<LocalSnapshot> snapshots;
        try {
            snapshots = inputs_.localSnapshots->snapshots();
        } catch (const std::exception&) {
            // Then there are none to read from, until the list is asked for again.
        }
        // The time is taken after the loading, so a slow look-up doesn't use up its own lifetime.
        // An empty list after a failure is remembered just as long as a real one.
        snapshotList_ = {std::move(snapshots), inputs_.now()};
    }
    return snapshotList_->value;
}

std::vector<BackupPoint> LiveVersionProvider::storedPoints()
{
    const Guard guard(lock_);
    if (!stored_ || !isFresh(stored_->at)) {
        // If this throws, the exception reaches the caller and `stored_` keeps its old value,
        // which is still stale, so the next call tries again.
        std::vector<BackupPoint> points = inputs_.storedBackups();
        stored_ = {std::move(points), inputs_.now()};
    }
    return stored_->value;
}

bool LiveVersionProvider::isFresh(Time at) const
{
    // A value taken at 100 is fresh at 129, but not at 130 or at 99.
    const double age = inputs_.now() - at;
    return age >= 0 && age < rememberedFor; // a clock that was set back doesn't keep it for longer
}

void LiveVersionProvider::forgetLocalSnapshots()
{
    const Guard guard(lock_);
    snapshotList_.reset();
}

/// The remembered list would send the next attempt to the same deleted snapshot.
void LiveVersionProvider::noteFailure(const ReadError& error)
{
    if (error.kind() == ReadError::Kind::snapshotGone)
        forgetLocalSnapshots();
}

VersionSource LiveVersionProvider::source(const BrowseBackup& backup, bool isFolder)
{
    // Folders are turned away before any look-up; methods here that handle folders too therefore
    // ask with `false`.
    if (isFolder)
        return VersionSource::unavailable(VersionSource::Unavailable::folder);
    // `listed` is also passed on as it is, since an unknown list and an empty one look alike once
    // merged into `known`.
    const std::optional<std::vector<Time>> listed = inputs_.listedBackups();
    std::vector<Time> known = listed.value_or(std::vector<Time>());
    for (const BackupPoint& point : storedPoints()) {
        if (point.date)
            known.push_back(*point.date);
    }
    // This and the two list look-ups each take `lock_` themselves, so `source` must not be called
    // with it held.
    const std::optional<SnapshotDate> exact = snapshotDate(backup);
    return VersionSourcing::source(backup, false, listed, known, snapshotList(),
        exact ? std::optional(exact->date) : std::nullopt, platform::Calendar::current());
}

std::optional<BackupPoint> LiveVersionProvider::storedPoint(const BrowseBackup& backup)
{
    const std::vector<BackupPoint> points = storedPoints();
    const auto point = std::find_if(points.begin(), points.end(), [&](const BackupPoint& candidate) {
        // A point without a date never matches. Of several within the tolerance the first is
        // taken, not the nearest.
        return candidate.date && std::abs(*candidate.date - backup.date) < sameBackupTolerance;
    });
    return point == points.end() ? std::nullopt : std::optional(*point);
}

std::optional<SnapshotDate> LiveVersionProvider::snapshotDate(const BrowseBackup& backup)
{
    const std::optional<BackupPoint> point = storedPoint(backup);
    if (!point || !point->snapshotDate)
        return std::nullopt;
    return SnapshotDate{*point->snapshotDate, point->hasAttributeBoundary()};
}

std::optional<std::string> LiveVersionProvider::cachedCopy(const std::string& path, std::int64_t backupID)
{
    return reader_->cache().cachedCopy(path, backupID);
}

void LiveVersionProvider::releaseCopies(const std::set<std::string>& stillInUse)
{
    reader_->cache().releaseCopies(stillInUse, Time::now());
}

std::string LiveVersionProvider::read(const VersionReader::Request& request,
    const VersionReader::CancellationTest& isCancelled, const VersionReader::StageCallback& progress)
{
    try {
        return reader_->read(request, isCancelled, progress);
    } catch (const ReadError& error) {
        // The read isn't repeated here; dropping the list only lets the caller's next attempt
        // choose another source.
        noteFailure(error);
        throw;
    }
}

Restorer::Result LiveVersionProvider::restore(const std::string& path, const BrowseBackup& backup,
    const std::string& folder, const std::string& name, const VersionReader::CancellationTest& isCancelled,
    const std::function<void(const Restorer::Stage&)>& progress)
{
    const Restorer restorer(reader_, restoreLedger_);
    try {
        return restorer.restore({path, source(backup, false), folder, name, backup.date}, isCancelled, progress);
    } catch (const RestoreError& error) {
        // Only errors of kind `read` have a cause, so a cancelled restore or a full disk leaves
        // the snapshot list alone.
        if (error.cause())
            noteFailure(*error.cause());
        throw;
    }
}

bool LiveVersionProvider::isFreeToRead(const VersionSource& source)
{
    return source.kind == Source::localSnapshot || (source.kind == Source::backup && reader_->mountedSnapshot(source));
}

std::optional<VersionReader::Stats> LiveVersionProvider::boundaryStates(
    const std::vector<std::string>& paths, const BrowseBackup& backup)
{
    const VersionSource from = source(backup, false);
    // This branch also takes `unavailable` sources: the stored point may still lead to states that
    // can be read.
    if (from.kind != Source::localSnapshot) {
        const std::optional<BackupPoint> point = storedPoint(backup);
        return point ? MountedBackupContents::read(paths, *point) : std::nullopt;
    }
    try {
        return reader_->statInLocalSnapshot(paths, from, {}, [] { return false; });
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

BackupObservation::Source LiveVersionProvider::observationSource(const VersionSource& source)
{
    // Callers ask for the origin before they open anything, so an unavailable source ends here
    // without reaching the reader.
    if (source.kind == Source::unavailable)
        throw ReadError(ReadError::Kind::backupNotOnDestination);
    if (source.kind == Source::localSnapshot)
        return BackupObservation::Source::localSnapshot;
    return reader_->mountedSnapshot(source) ? BackupObservation::Source::mountedBackup
                                            : BackupObservation::Source::backupDisk;
}

BackupFolder LiveVersionProvider::listFolder(const std::string& path, const BrowseBackup& backup,
    const BackupFolderEntry::CountsItems& countsItems, const VersionReader::CancellationTest& isCancelled,
    const std::function<void(BackupObservation::Source)>& progress)
{
    try {
        return listFolderOnce(path, backup, countsItems, isCancelled, progress);
    } catch (const ReadError& error) {
        // Only a vanished snapshot is worth a second try, as a new list can lead to another
        // source. Other errors would just recur, or are a cancellation.
        if (error.kind() != ReadError::Kind::snapshotGone)
            throw;
    }
    forgetLocalSnapshots();
    // The source is chosen afresh, so `progress` may be called a second time with a different
    // origin. A second failure goes to the caller.
    return listFolderOnce(path, backup, countsItems, isCancelled, progress);
}

BackupFolder LiveVersionProvider::listFolderOnce(const std::string& path, const BrowseBackup& backup,
    const BackupFolderEntry::CountsItems& countsItems, const VersionReader::CancellationTest& isCancelled,
    const std::function<void(BackupObservation::Source)>& progress)
{
    VersionReader::Access access;
    access.path = path;
    access.source = source(backup, false);
    access.provesAbsence = true;
    access.isCancelled = isCancelled;
    access.progress = [](VersionReader::Stage) {};
    const BackupObservation::Source origin = observationSource(access.source);
    progress(origin);
    return reader_->withItem(access, [&](const VersionReader::OpenItem& folder) {
        return BackupFolder::read(folder.path, folder.info, folder.isStopped, countsItems, origin);
    });
}

BackupStat LiveVersionProvider::statItem(const std::string& readPath, const BrowseBackup& backup, bool quick,
    const VersionReader::CancellationTest& isCancelled)
{
    VersionReader::Access access;
    access.path = readPath;
    access.source = source(backup, false);
    access.provesAbsence = true;
    access.isCancelled = isCancelled;
    access.progress = [](VersionReader::Stage) {};
    const BackupObservation::Source origin = observationSource(access.source);
    const bool isFree = origin != BackupObservation::Source::backupDisk;
    // Thrown before the reader is called, so a quick request never waits for the backup disk.
    if (quick && !isFree)
        throw ReadError::needsClick();
    // A mount seen a moment ago may be gone by now. A read that was judged free then has to fail
    // rather than mount the backup.
    access.existingMountsOnly = isFree;

    BackupStat stat;
    try {
        stat = reader_->withItem(access, [](const VersionReader::OpenItem& item) {
            // This has to be a named local: a temporary would be destroyed before the stat is
            // built.
            const platform::files::RefusingPlaceholders refusing;
            return BackupStat::fromStat(item.path, item.info, item.isStopped);
        });
    } catch (const ReadError& error) {
        noteFailure(error);
        if (error.kind() != ReadError::Kind::fileNotInBackup)
            throw;
        // Absence is an answer, not a failure: the caller gets a normal result, while all other
        // errors are passed on.
        stat.state = BackupObservation::State::absent;
    }
    // Set after the `try`, because the assignment inside replaces the whole `stat`, and an absent
    // item needs its origin too.
    stat.source = origin;
    return stat;
}

} // namespace corvane
