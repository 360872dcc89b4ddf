#include "Platform/Machine/Backup.h"

#include "Platform/Disks/Eject.h"
#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupName.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"
#include "Platform/Machine/Exclusions.h"
#include "Platform/Machine/LocalSnapshots.h"
#include "Platform/Machine/Thinning.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace platform::timemachine {
namespace {

constexpr std::size_t rememberedAttempts = 10;
/// How long before its date a backup with a given date began, and took its snapshot.
constexpr double givenDuration = 60;
constexpr double givenSnapshotAge = 45;

/// What folders and attributes may take besides the files' contents.
constexpr std::int64_t spareBytes = 256 << 10;

bool isThere(const Destination& destination)
{
    const std::optional<disks::Disk> disk = diskOf(destination);
    return disk && (disk->isAttached() || (destination.isNetwork() && files::exists(disk->shelf)));
}

/// Of the destinations that are there the one that waits longest.
Destination chooseDestination(const std::string& id)
{
    BackupPreferences preferences = BackupPreferences::read();
    if (preferences.destinations.empty())
        throw BackupError("No backup destination is set up.");
    if (!id.empty()) {
        const Destination* chosen = preferences.find(id);
        if (!chosen)
            throw BackupError(concat("There is no destination ", id, "."));
        if (!isThere(*chosen))
            throw BackupError("The backup disk is not available.");
        return *chosen;
    }
    const auto newest = [](const Destination& destination) {
        return destination.backups.empty() ? Time{-INFINITY} : destination.backups.back();
    };
    const Destination* chosen = nullptr;
    for (const Destination& destination : preferences.destinations) {
        if (isThere(destination) && (!chosen || newest(destination) < newest(*chosen)))
            chosen = &destination;
    }
    if (!chosen)
        throw BackupError("The backup disk is not available.");
    return *chosen;
}

std::string microseconds(Time time) { return concat(static_cast<std::int64_t>(std::llround(time.seconds * 1e6))); }

/// A network destination's disk image is attached only while it is needed, by this backup or by somebody else.
class AttachedDestination {
public:
    explicit AttachedDestination(const Destination& destination)
    {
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

class Run {
public:
    Run(const BackupOptions& options, BackupStatus& status)
        : options_(options),
          status_(status),
          destination_(chooseDestination(options.destinationID)),
          begun_(options.at ? *options.at - givenDuration : Time::now())
    {}

    FinishedBackup run()
    {
        enter(phase::starting);
        const AttachedDestination attached(destination_);
        disk_ = attached.disk();
        requireLaterDate();
        rememberAttempt();
        status_.setDestination(destination_.id, disk_.point);
        const EventPosition start = position();
        enter(phase::mounting);
        removeUnfinishedBackups(disk_.point);

        NewTree snapshot(unfinishedBackupFolder(disk_.point, begun_));
        work_ = snapshot.path();
        copyData();
        complete(start, snapshot);
        enter(phase::thinning);
        thin();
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
        if (status_.isStopRequested()) {
            status_.enter(phase::stopping);
            throw BackupError("The backup was stopped.");
        }
    }

    EventPosition position() const { return options_.eventPosition ? options_.eventPosition() : EventPosition(); }

    void requireLaterDate() const
    {
        const std::vector<StoredBackup> backups = backupsOn(disk_.point);
        if (options_.at && !backups.empty() && backups.back().date.floorSeconds() >= options_.at->floorSeconds())
            throw BackupError(concat("The destination has a backup of ", backups.back().name, " already."));
    }

    void rememberAttempt() const
    {
        BackupPreferences::change(
            [&](BackupPreferences& preferences) {
                Destination* destination = preferences.find(destination_.id);
                if (!destination)
                    throw BackupError("The destination was removed.");
                destination->attempts.push_back(begun_);
                std::sort(destination->attempts.begin(), destination->attempts.end());
                if (destination->attempts.size() > rememberedAttempts)
                    destination->attempts.erase(destination->attempts.begin());
                destination->lastActivity = begun_;
                preferences.lastActivity = begun_;
                preferences.lastDestinationID = destination_.id;
            },
            options_.waitsForDisk);
    }

    /// The event position is taken before the first file is read: what changes later belongs to the next backup, even
    /// if this one has it already.
    void copyData()
    {
        enter(phase::preparing);
        covered_ = position();
        snapshotDate_ = options_.at ? *options_.at - givenSnapshotAge : Time::now();
        const std::optional<LocalSnapshot> snapshot = takeSnapshot();
        if (snapshot)
            snapshotDate_ = snapshot->date;

        enter(phase::findingChanges);
        const std::vector<StoredBackup> backups = backupsOn(disk_.point);
        const CopyRecord record = CopyRecord::read(recordFile());
        const bool isDescribed = !backups.empty() && record.copy() == backups.back().name;
        const Exclusions exclusions(BackupPreferences::read());
        TreeCopy copy{
            .source = snapshot ? snapshot->tree : machine::dataVolumeFolder(),
            .target = dataPath(),
            .place = snapshot ? "" : machine::dataVolumeFolder(),
            .earlier = backups.empty() ? "" : paths::append(backups.back().folder, dataFolder),
            .earlierItems = isDescribed ? &record : nullptr,
            .sourceIsFixed = snapshot.has_value(),
        };
        if (!snapshot)
            copy.leavesOut = [&](const std::string& path) { return exclusions.leavesOut(path); };
        const double expected = snapshot ? static_cast<double>(snapshot->progress.items)
                                         : static_cast<double>(std::max<std::size_t>(record.size(), 1));
        copy.onProgress = [&](const CopyProgress& progress) {
            status_.setProgress(std::min(1.0, static_cast<double>(progress.items) / std::max(expected, 1.0)),
                progress.copiedBytes, progress.copiedFiles);
            if (progress.items % 256 == 0 && !files::exists(work_))
                throw BackupError("The backup disk was removed.");
            step(progress);
        };

        if (snapshot)
            makeRoom(copy, snapshot->progress.bytes);
        enter(phase::copying);
        files::createFolders(dataPath(), 0755);
        progress_ = copy.run(made_);
    }

    std::int64_t freeBytes() const
    {
        struct statvfs space;
        if (::statvfs(disk_.point.c_str(), &space) != 0)
            throw SystemError(errno, concat("cannot read ", disk_.point));
        return static_cast<std::int64_t>(space.f_bavail * space.f_frsize);
    }

    /// Deletes the oldest backups when the disk is full, but only as many as it takes, never the newest, and none at
    /// all where that would not be enough.
    void makeRoom(const TreeCopy& copy, std::int64_t allBytes)
    {
        enter(phase::sizingChanges);
        if (allBytes + spareBytes <= freeBytes())
            return;
        const std::int64_t needed = copy.measure() + spareBytes;
        if (needed <= freeBytes())
            return;
        std::vector<StoredBackup> older = backupsOn(disk_.point);
        if (!older.empty())
            older.pop_back();
        if (older.empty() || freeBytes() + reclaimableBytes(older) < needed)
            throw SystemError(ENOSPC, "cannot back up the changes");
        enter(phase::deletingOldBackups);
        for (const StoredBackup& backup : older) {
            if (needed <= freeBytes())
                break;
            deleteBackup(backup);
        }
        rememberBackups(destination_, nullptr, options_.waitsForDisk);
    }

    std::string backupPath() const { return paths::append(work_, "new"); }
    std::string dataPath() const { return paths::append(backupPath(), dataFolder); }
    std::string recordFile() const { return stateFile(concat("copied-", destination_.volumeUUID, ".files")); }

    /// Nothing where the user's disk has too little room: the backup then reads the live files.
    std::optional<LocalSnapshot> takeSnapshot()
    {
        try {
            return makeLocalSnapshot(snapshotDate_, [&](const CopyProgress& progress) { step(progress); });
        } catch (const SystemError& error) {
            if (error.number() != ENOSPC && error.number() != EDQUOT)
                throw;
            return std::nullopt;
        }
    }

    void complete(const EventPosition& start, NewTree& snapshot)
    {
        enter(phase::finishing);
        chooseDate();
        const std::string backup = paths::append(work_, name_ + ".backup");
        files::move(backupPath(), backup);
        const std::string data = paths::append(backup, dataFolder);
        if (!covered_.storeUUID.empty()) {
            files::setAttribute(backup, attribute::attemptStartEventID, concat(start.eventID));
            files::setAttribute(data, attribute::lastEventID, concat(covered_.eventID));
            files::setAttribute(data, attribute::eventStoreUUID, covered_.storeUUID);
        }
        files::setAttribute(backup, attribute::startDate, microseconds(snapshotDate_));
        files::setAttribute(backup, attribute::completionDate, microseconds(date_));
        dateFolder(work_);
        waitForDisk();
        snapshot.takePlace(snapshotPath());
        made_.write(recordFile());
        rememberBackups(
            destination_,
            [&](BackupPreferences& preferences, Destination& destination) {
                preferences.lastActivity = date_;
                destination.lastActivity = date_;
                destination.referenceSnapshot = snapshotDate_;
            },
            options_.waitsForDisk);
    }

    /// Names are made of local times, which come twice when the clocks go back.
    void chooseDate()
    {
        date_ = options_.at.value_or(Time::now());
        while (files::exists(snapshotPath()))
            date_ = date_ + 1;
        name_ = nameOfDate(date_);
        made_.rename(name_);
    }

    std::string snapshotPath() const
    {
        return paths::append(disks::snapshotFolder(disk_.point), nameOfDate(date_) + ".backup");
    }

    void dateFolder(const std::string& folder) const
    {
        const timespec time{static_cast<time_t>(date_.floorSeconds()), 0};
        const timespec times[] = {time, time};
        if (::utimensat(AT_FDCWD, folder.c_str(), times, 0) != 0)
            throw SystemError(errno, concat("cannot date ", folder));
    }

    void waitForDisk() const
    {
        if (!options_.waitsForDisk)
            return;
        const Descriptor folder(::open(work_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!folder || ::syncfs(folder.get()) != 0)
            throw SystemError(errno, concat("cannot write ", work_));
    }

    void thin()
    {
        const std::vector<StoredBackup> backups = backupsOn(disk_.point);
        std::vector<Time> dates;
        for (const StoredBackup& backup : backups)
            dates.push_back(backup.date);
        const std::vector<Time> thinned = thinnedBackups(dates, date_);
        for (const StoredBackup& backup : backups) {
            if (std::binary_search(thinned.begin(), thinned.end(), backup.date))
                deleteBackup(backup);
        }
        if (!thinned.empty())
            rememberBackups(destination_, nullptr, options_.waitsForDisk);
        thinLocalSnapshots(date_);
    }

    const BackupOptions& options_;
    BackupStatus& status_;
    const Destination destination_;
    const Time begun_;
    disks::Disk disk_;
    std::string work_; // the new snapshot's folder
    const char* phase_ = "";
    CopyProgress progress_;
    CopyRecord made_;
    EventPosition covered_;
    Time snapshotDate_;
    Time date_;
    std::string name_;
};

} // namespace

FinishedBackup backUp(const BackupOptions& options)
{
    BackupStatus status;
    if (!status.isHeld())
        throw BackupError("A backup is running already.");
    try {
        disks::refresh();
        return Run(options, status).run();
    } catch (const SystemError& error) {
        throw BackupError(error.what());
    } catch (const disks::DiskError& error) {
        throw BackupError(error.what());
    }
}

} // namespace platform::timemachine
