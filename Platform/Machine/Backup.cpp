/*
 * Makes one backup from start to end. `backUp` claims the status so that two backups can't
 * overlap, lets a `Run` do the work, and turns its outcome into a published report and either a
 * result or a `BackupError`. The run copies from a local snapshot, or from the live files if there
 * is no room for one, into an unfinished tree on the destination, and publishes that under a name
 * made of its date. Steps wrapped in `tolerating` log their failure and let the backup go on;
 * progress callbacks double as points where a stop request takes effect.
 */
#include "Platform/Machine/Backup.h"

#include "Platform/Disks/Eject.h"
#include "Platform/Disks/SnapshotUse.h"
#include "Platform/Disks/StateFile.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/NewestItem.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupRoom.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/DiskFitness.h"
#include "Platform/Machine/EventAgreement.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/FileLoss.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Platform/Machine/NewTree.h"
#include "Platform/Machine/SparedBackups.h"
#include "Platform/Machine/StateFolder.h"
#include "Platform/Machine/Thinning.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <iterator>
#include <new>
#include <ranges>
#include <thread>
#include <utility>

namespace platform::timemachine {
namespace {

constexpr std::size_t rememberedAttempts = 10;
/// How long before its date a backup with a given date began, and took its snapshot.
constexpr double givenDuration = 60;
// For a given date of 12:00:00 the run counts as begun at 11:59:00 and its snapshot as taken at
// 11:59:15, so the three dates keep their order.
constexpr double givenSnapshotAge = 45;

/// The engine takes two dates that are up to two seconds apart for those of one backup.
constexpr double shortestPause = 3;

// Counts the first copy too, so a full disk leads to two retries at most.
constexpr int attemptsOnFullDisk = 3;

/// Runs a step whose failure must not cost the backup, and logs that failure.
void tolerating(const char* what, const std::function<void()>& step)
{
    try {
        step();
    } catch (const std::exception& error) {
        Log("backupd").error(what, " failed: ", Private{error.what()});
    }
}

/// Failed attempts count, so that a destination that always fails doesn't starve the others.
Time lastTurnOf(const Destination& destination)
{
    const auto last = [](const std::vector<Time>& times) {
        const Time* const newest = newestItem(times, Time::now());
        return newest ? *newest : Time::distantPast();
    };
    return std::max(last(destination.backups), last(destination.attempts));
}

// A destination named by `id` is taken or refused as it is. Otherwise the available one whose last
// turn is longest ago wins, and on a tie the one listed first, since the comparison is strict.
Destination chooseDestination(const std::string& id)
{
    BackupPreferences preferences = BackupPreferences::read();
    if (preferences.destinations.empty())
        throw BackupError("No backup destination is set up.");
    if (!id.empty()) {
        const Destination* chosen = preferences.find(id);
        if (!chosen)
            throw BackupError(concat("There is no destination ", id, "."));
        requireAvailable(*chosen);
        return *chosen;
    }
    const Destination* chosen = nullptr;
    for (const Destination& destination : preferences.destinations) {
        if (isAvailable(destination) && (!chosen || lastTurnOf(destination) < lastTurnOf(*chosen)))
            chosen = &destination;
    }
    if (!chosen)
        chosen = &preferences.destinations.front();
    requireAvailable(*chosen);
    return *chosen;
}

// Waits until the latest backup of each destination is three seconds old: an age of 1 gives a
// pause of 2, an age of 10 gives none. A date more than three seconds ahead, as after the clock
// was set back, isn't waited for.
void pauseAfterLatestBackup()
{
    double pause = 0;
    for (const Destination& destination : BackupPreferences::read().destinations) {
        const double age = destination.backups.empty() ? shortestPause : Time::now() - destination.backups.back();
        pause = std::max(pause, age < -shortestPause ? 0 : shortestPause - age);
    }
    std::this_thread::sleep_for(std::chrono::duration<double>(pause));
}

std::string microseconds(Time time) { return concat(static_cast<std::int64_t>(std::llround(time.seconds * 1e6))); }

/// A network destination's disk image is attached only while it is needed, by this backup or by somebody else.
class AttachedDestination {
public:
    explicit AttachedDestination(const Destination& destination)
    {
        // The look before `attach` must come first, because afterwards the disk is attached in
        // either case. Only a network disk that was known and detached is ours to detach.
        const std::optional<disks::Disk> before = diskOf(destination);
        isOurs_ = destination.isNetwork() && before && !before->isAttached();
        disk_ = disks::attach(destination.volumeUUID);
    }
    ~AttachedDestination()
    {
        try {
            if (isOurs_)
                disks::detach(disks::ejectableDisk(disk_.wholeDisk()).volumeUUID);
        } catch (const std::exception&) {
            // Somebody reads backups there, or the server is gone and its disk with it.
        }
    }
    AttachedDestination(const AttachedDestination&) = delete;
    AttachedDestination& operator=(const AttachedDestination&) = delete;

    const disks::Disk& disk() const { return disk_; }

private:
    disks::Disk disk_;
    bool isOurs_ = false;
};

/// One backup, from choosing the destination to thinning it.
class Run {
public:
    // `options`, `status` and `report` are kept as references and must outlive the run. The report
    // gets its destination here, so that a later failure still names it.
    Run(const BackupOptions& options, BackupStatus& status, BackupReport& report)
        : options_(options),
          status_(status),
          report_(report),
          destination_(chooseDestination(options.destinationID)),
          begun_(options.at ? *options.at - givenDuration : Time::now())
    {
        report_.destinationID = destination_.id;
    }

    FinishedBackup run()
    {
        enter(phase::starting);
        disk_ = attached_.emplace(destination_).disk();
        status_.setDestination(destination_.id, disk_.point);
        // Noted before the checks and the copy, so that an attempt that fails there still counts
        // as the destination's turn.
        tolerating("noting the attempt", [&] { rememberAttempt(); });
        requireLaterDate();
        if (!options_.at)
            pauseAfterLatestBackup();
        if (const std::optional<std::string> refusal = refusalOf(destination_)) {
            remember(); // that the backups there are another computer's
            throw BackupError(*refusal);
        }
        // Taken before the first file is read, so that changes made while copying lie after it.
        start_ = options_.eventPosition ? options_.eventPosition() : events::currentPosition();
        enter(phase::mounting);
        disks::requireInPlace(disk_);
        removeUnfinishedBackups(disk_.point); // first, since it may fill the disk
        if (const std::optional<std::string> reason = whyUnfitForBackups(disk_.point))
            throw BackupError(*reason);
        claimVolume(disk_.point);

        enter(phase::preparing);
        takeSnapshot();
        enter(phase::findingChanges);
        copyData();
        complete();
        // Not through `enter`, which would obey a stop request and throw, although the backup is
        // already complete.
        status_.enter(phase::thinning);
        if (options_.onStep)
            options_.onStep(phase::thinning, progress_);
        tolerating("thinning backups", [&] { thin(); });
        return {.name = name_, .date = date_, .destinationID = destination_.id, .progress = progress_};
    }

private:
    void enter(const char* phase)
    {
        phase_ = phase;
        status_.enter(phase);
        step(progress_);
    }

    void step(const CopyProgress& progress)
    {
        if (options_.onStep)
            options_.onStep(phase_, progress);
        stopIfRequested();
    }

    // Ends the run by an exception, so that the members' destructors remove the unfinished tree
    // and let go of the disk on the way out.
    void stopIfRequested()
    {
        if (status_.isStopRequested()) {
            status_.enter(phase::stopping);
            throw BackupError("The backup was stopped.");
        }
    }

    Time now() const { return options_.at.value_or(Time::now()); }

    void requireLaterDate() const
    {
        const std::vector<StoredBackup> backups = backupsOn(disk_.point);
        // Compared in whole seconds: 12:00:00.2 and 12:00:00.9 count as the same date, and the
        // second is refused. A run without a given date skips this.
        if (options_.at && !backups.empty() && backups.back().date.floorSeconds() >= options_.at->floorSeconds())
            throw BackupError(concat("The destination has a backup of ", backups.back().name, " already."));
    }

    void rememberAttempt() const
    {
        BackupPreferences::change(
            [&](BackupPreferences& preferences) {
                Destination* destination = preferences.find(destination_.id);
                if (!destination)
                    return;
                destination->attempts.push_back(begun_);
                std::sort(destination->attempts.begin(), destination->attempts.end());
                // After sorting, the oldest stands first: an eleventh attempt pushes out the
                // earliest, which is the new one itself if it was given an older date.
                if (destination->attempts.size() > rememberedAttempts)
                    destination->attempts.erase(destination->attempts.begin());
                destination->lastActivity = begun_;
                preferences.lastActivity = begun_;
                preferences.lastDestinationID = destination_.id;
            },
            options_.waitsForDisk);
    }

    // MARK: Copying

    /// Without room on the user's disk there is no snapshot, and the backup reads the live files.
    void takeSnapshot()
    {
        snapshotDate_ = options_.at ? *options_.at - givenSnapshotAge : Time::now();
        const auto run = [&](TreeCopy copy) {
            copy.onProgress = [&](const CopyProgress& progress) { step(progress); };
            // Asked before the copy is moved away in the next statement.
            const bool needsLiveItems = !files::hasLastingIdentities(copy.target);
            CopyResult result = copyLiveFiles(std::move(copy));
            expectedItems_ = result.record.size();
            if (needsLiveItems)
                liveItems_ = result.record;
            return std::move(result.record);
        };
        try {
            snapshot_ = makeLocalSnapshot(snapshotDate_, {run, [&] { stopIfRequested(); }, options_.waitsForDisk});
            snapshotHold_ = disks::SnapshotHold(snapshot_->tree);
            snapshotDate_ = snapshot_->date;
        } catch (const SystemError& error) {
            // Just a lack of space is forgiven. `snapshot_` then stays empty, which is the sign
            // for `copyData` and `complete` to work without one.
            if (!disks::isOutOfSpace(error))
                throw;
        }
    }

    /// Runs the copy that reads the live files, and so decides the backup's event position and what it lacks.
    CopyResult copyLiveFiles(TreeCopy copy)
    {
        CopyResult result;
        // A given position is asked for before the copy, so that changes made during it count as
        // later. Otherwise `EventAgreement` is consulted while the copy runs and settles the
        // position after it.
        if (options_.eventPosition) {
            position_ = options_.eventPosition();
            result = copy.run();
        } else {
            EventAgreement agreement(start_, *copy.exclusions);
            copy.changedMeanwhile = [&](const CopyRecord& copied) { return agreement.changedMeanwhile(copied); };
            result = copy.run();
            position_ = agreement.finish(copy.target, result.record);
        }
        // The counts cover everything, while the lists stop at `mostListed`. The lists are cleared
        // first, because they hold the previous report's entries or those of an attempt that ran
        // out of space.
        report_.leftOutCount = std::ssize(result.leftOut);
        report_.leftOut.clear();
        for (const auto& [path, error] : result.leftOut) {
            if (report_.leftOut.size() < BackupReport::mostListed)
                report_.leftOut.push_back({path, error});
        }
        tolerating("looking for links out of the home folder",
            [&] { report_.linkedFolders = copy.exclusions->linksToFoldersOutside(); });
        report_.tornCount = std::ssize(result.torn);
        report_.torn.clear();
        std::ranges::copy(result.torn | std::views::take(BackupReport::mostListed), std::back_inserter(report_.torn));
        return result;
    }

    void copyData()
    {
        disks::requireInPlace(disk_);
        const std::vector<StoredBackup> backups = backupsOn(disk_.point);
        const StoredBackup* const earlier = newestBackup(backups, now());
        const CopyRecord record = CopyRecord::read(recordFile());
        const Exclusions exclusions(BackupPreferences::read());
        // A snapshot has already set the number of items; without one, the last recorded copy
        // gives the estimate for the progress.
        if (!snapshot_)
            expectedItems_ = record.size();
        // The earlier record helps only if it describes the very backup that is compared with,
        // hence the check of its name; otherwise the pointer stays null. A snapshot needs no
        // exclusions here, since they applied when it was made. `record`, `exclusions` and
        // `liveItems_` are held by pointer, so they must live as long as `copy`.
        TreeCopy copy{
            .source = snapshot_ ? snapshot_->tree : machine::dataVolumeFolder(),
            .target = paths::append(newBackupFolder(), dataFolder),
            .place = snapshot_ ? "" : machine::dataVolumeFolder(),
            .earlier = earlier ? paths::append(earlier->folder, dataFolder) : "",
            .earlierItems = earlier && record.copy() == earlier->name ? &record : nullptr,
            .exclusions = snapshot_ ? nullptr : &exclusions,
            .liveItems = &liveItems_,
            .onProgress = [&](const CopyProgress& progress) { noteCopying(progress); },
        };

        enter(phase::sizingChanges);
        BackupRoom room(disk_, now(), copy,
            {
                .whileMeasuring = [&] { stopIfRequested(); },
                .willDelete = [&] { enter(phase::deletingOldBackups); },
                .hasDeleted = [&] { remember(); },
            });
        // If the disk fills up and `askForMore` agrees, the partial tree is dropped first, so that
        // its space is free before `make` runs again. The third failure, or one for another
        // reason, is passed on.
        for (int attempt = 1;; ++attempt) {
            room.make();
            try {
                copyOnce(copy);
                break;
            } catch (const SystemError& error) {
                if (!disks::isOutOfSpace(error) || attempt == attemptsOnFullDisk || !room.askForMore())
                    throw;
                work_.reset();
            }
        }
        // Before the new backup counts: a power loss in between must not leave the earlier one unmarked.
        const bool isLoss = copy.earlierItems ? hasLostMostFiles(record, made_, now())
                                              : hasLostMostFiles(recordOfPaths(copy.earlier), made_, now());
        disks::requireInPlace(disk_);
        if (isLoss)
            spareLastBackup(disk_.point, now());
    }

    void copyOnce(const TreeCopy& copy)
    {
        enter(phase::copying);
        work_.emplace(workFolder());
        disks::requireInPlace(disk_);
        files::createFolders(copy.target, 0755);
        // `copyLiveFiles` takes its copy by value: it adds a callback that refers to a local of
        // its own, and a retry must start from the unchanged one.
        CopyResult result = snapshot_ ? copy.run() : copyLiveFiles(copy);
        made_ = std::move(result.record);
        progress_ = result.progress;
    }

    void noteCopying(const CopyProgress& progress)
    {
        // The expected number is an estimate: 50 of 200 items show 0.25, a tree that has grown
        // stops at 1, and an expected 0 becomes 1 to avoid dividing by zero.
        const auto expected = static_cast<double>(std::max<std::size_t>(expectedItems_, 1));
        status_.setProgress(
            std::min(1.0, static_cast<double>(progress.items) / expected), progress.copiedBytes, progress.copiedFiles);
        // Looked up once in 256 items, since asking the file system for each one would slow the
        // copy.
        if (progress.items % 256 == 0 && !files::exists(workFolder()))
            throw BackupError("The backup disk was removed.");
        step(progress);
    }

    std::string workFolder() const { return unfinishedBackupFolder(disk_.point, begun_); }
    std::string newBackupFolder() const { return paths::append(workFolder(), "new"); }
    std::string recordFile() const { return stateFile(concat("copied-", destination_.volumeUUID, ".files")); }

    // MARK: Finishing

    void complete()
    {
        // The last point at which a stop request is obeyed; from here on nothing calls `step`.
        enter(phase::finishing);
        chooseDate();
        const std::string backup = paths::append(workFolder(), name_ + ".backup");
        files::move(newBackupFolder(), backup);
        const std::string data = paths::append(backup, dataFolder);
        files::setAttribute(data, attribute::homeFolder, machine::dataVolumeFolder().substr(1));
        // Event numbers mean something only within their store, so without its UUID none is
        // written.
        if (!position_.storeUUID.empty()) {
            files::setAttribute(backup, attribute::attemptStartEventID, concat(start_.eventID));
            files::setAttribute(data, attribute::lastEventID, concat(position_.eventID));
            files::setAttribute(data, attribute::eventStoreUUID, position_.storeUUID);
        }
        files::setAttribute(backup, attribute::startDate, microseconds(snapshotDate_));
        files::setAttribute(backup, attribute::completionDate, microseconds(date_));
        // Comes after the attributes, so that the published backup carries them all.
        work_->publish(snapshotPath(), date_, options_.waitsForDisk);
        if (!snapshot_)
            tolerating("deleting outdated local snapshots", [&] { deleteOutdatedSnapshots(); });
        // Written after publishing. If the run ends in between, the old record names an older
        // backup, and the name check in the next run's `copyData` ignores it rather than comparing
        // with the wrong items.
        made_.rename(name_);
        made_.write(recordFile());
        tolerating("dating spared backups", [&] {
            disks::requireInPlace(disk_);
            beginSparing(disk_.point, date_);
        });
        // `exchange` shifts the dates by one: if the reference was 10:00 and this snapshot is of
        // 11:00, the previous one becomes 10:00 and the reference 11:00.
        remember([&](BackupPreferences& preferences, Destination& destination) {
            preferences.lastActivity = date_;
            destination.lastActivity = date_;
            destination.previousSnapshot = std::exchange(destination.referenceSnapshot, snapshotDate_);
        });
    }

    /// A backup is restored from the latest local snapshot since the backup before. Without one of its own, that would
    /// be one that a failed backup left, with older contents.
    void deleteOutdatedSnapshots() const
    {
        // Finds the latest backup on any destination before this one: with backups at 9:00 and
        // 10:00 and this one at 11:00, the range is 10:00 to 11:00. Without an earlier backup it
        // reaches back to the distant past.
        Time before = Time::distantPast();
        for (const Destination& destination : BackupPreferences::read().destinations) {
            for (const Time backup : destination.backups)
                before = backup < date_ ? std::max(before, backup) : before;
        }
        deleteLocalSnapshotsBetween(before, date_);
    }

    /// Names are made of local times, which come twice when the clocks go back.
    void chooseDate()
    {
        date_ = options_.at.value_or(Time::now());
        // `snapshotPath` follows `date_`, so each round tests the next second: if 02:30:00 is
        // taken, 02:30:01 is tried. The name is made last, from the date that was free.
        while (files::info(snapshotPath()))
            date_ = date_ + 1;
        name_ = nameOfDate(date_);
    }

    std::string snapshotPath() const
    {
        return paths::append(disks::snapshotFolder(disk_.point), nameOfDate(date_) + ".backup");
    }

    void remember(const std::function<void(BackupPreferences&, Destination&)>& alsoChange = nullptr) const
    {
        tolerating("noting the backups", [&] {
            disks::refresh(); // a share that this backup kept busy may have counted as detached
            rememberBackups(destination_, alsoChange, options_.waitsForDisk);
        });
    }

    /// A backup that is in use stays until a later thinning, and so does the one before the new backup, which the
    /// engine has yet to compare.
    void thin() const
    {
        const std::vector<StoredBackup> backups = backupsOn(disk_.point);
        std::vector<Time> dates;
        for (const StoredBackup& backup : backups)
            dates.push_back(backup.date);
        // Must be in ascending order for the binary search below.
        const std::vector<Time> thinned = thinnedBackups(dates, date_);
        std::vector<StoredBackup> kept = sparedBackups(disk_.point, date_);
        const auto made = std::ranges::find(backups, name_, &StoredBackup::name);
        // The new backup has a predecessor unless it stands first, where `prev` would leave the
        // list. With A, B and the new C, B is kept.
        if (made != backups.begin())
            kept.push_back(*std::prev(made));
        for (const StoredBackup& backup : backups) {
            if (!std::binary_search(thinned.begin(), thinned.end(), backup.date) || holds(kept, backup))
                continue;
            disks::requireInPlace(disk_);
            disks::deleteSnapshot(backup.snapshot);
        }
        if (!thinned.empty())
            remember();
    }

    const BackupOptions& options_;
    BackupStatus& status_;
    BackupReport& report_;
    const Destination destination_;
    const Time begun_;
    std::optional<AttachedDestination> attached_;
    disks::Disk disk_;
    std::optional<NewTree> work_; // removed, if unfinished, before the disk is detached
    const char* phase_ = "";
    std::optional<LocalSnapshot> snapshot_;
    disks::SnapshotHold snapshotHold_;
    Time snapshotDate_;
    std::size_t expectedItems_ = 0;
    CopyRecord liveItems_; // that the snapshot was made of, where its own identities don't last
    CopyProgress progress_;
    CopyRecord made_;
    events::Position start_;
    events::Position position_; // at which the backup shows the files
    Time date_;
    std::string name_;
};

} // namespace

FinishedBackup backUp(const BackupOptions& options)
{
    // Held until the function returns, so it covers the thinning of local snapshots too.
    BackupStatus status;
    if (!status.isHeld())
        throw BackupError("A backup is running already.");
    // What the last copy left out is still missing if this backup fails before it has read the files.
    const BackupReport earlier = BackupReport::latest().value_or(BackupReport());
    BackupReport report{.leftOut = earlier.leftOut,
        .leftOutCount = earlier.leftOutCount,
        .linkedFolders = earlier.linkedFolders,
        .torn = earlier.torn,
        .tornCount = earlier.tornCount};
    std::optional<FinishedBackup> finished;
    try {
        disks::refresh();
        // The `Run` is a temporary: at the end of this statement, or on an exception, its
        // destructors have removed an unfinished tree and let go of the disk, before the status
        // forgets the destination.
        finished = Run(options, status, report).run();
    } catch (const std::bad_alloc&) {
        report.failure = "There was not enough memory.";
    } catch (const std::runtime_error& error) {
        report.failure = error.what();
    }
    status.clearDestination();
    report.date = options.at.value_or(Time::now());
    tolerating("thinning local snapshots", [&] { thinLocalSnapshots(report.date); });
    // Published before the exception below, so that a failed backup leaves its report as well.
    report.publish();
    if (!finished)
        throw BackupError(report.failure);
    finished->report = std::move(report);
    return std::move(*finished);
}

} // namespace platform::timemachine
