/*
 * Decides when automatic backups run. `setAutomaticBackups` stores the choice and starts the
 * scheduler, whose loop `keepSchedule` reads that choice again before each backup, so turning
 * backups off needs no signal to it. `isBackupDue` tells separately whether the interval has
 * passed, from the preferences first and then from the backups on the disks.
 */
#include "Platform/Machine/Schedule.h"

#include "Platform/Disks/Volumes.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupError.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/Destinations.h"

namespace platform::timemachine {
namespace {

constexpr double schedulerStartTimeout = 60;
constexpr unsigned secondsBetweenLooks = 5; // at the machine, which may be gone
constexpr int looksBetweenBackups = 12;

void startScheduler()
{
    // The scheduler is expected in the same folder as `tmutil`.
    const std::string program = paths::append(paths::parent(machine::path(machine::tmutil)), "backupd");
    std::string reason;
    try {
        // No result means that the program didn't finish within the time limit. Only exit code 0
        // counts as a start.
        const std::optional<ProcessResult> result = runProcess(program, {}, schedulerStartTimeout);
        if (result && result->exitCode == 0)
            return;
        reason = result ? trimmed(result->errors) : "time-out";
    } catch (const SystemError& error) {
        reason = error.what();
    }
    throw BackupError(concat("Automatic backups can't be started: ", reason));
}

} // namespace

void setAutomaticBackups(bool isOn)
{
    // Stored before the start, since a scheduler that finds automatic backups off ends at its
    // first look. If the start fails, the setting stays on.
    BackupPreferences::change([&](BackupPreferences& preferences) { preferences.isAutomatic = isOn; });
    if (isOn)
        startScheduler();
}

bool isBackupDue()
{
    const BackupPreferences preferences = BackupPreferences::read();
    const Time now = Time::now();
    // With an interval of 3600 s, a backup made 2400 s ago is recent, and one made exactly 3600 s
    // ago no longer is. A time in the future isn't recent, so setting the clock back can't hold up
    // backups until it catches up.
    const auto isRecent = [&](Time time) { return time <= now && now - time < preferences.interval; };
    if (!preferences.isAutomatic || BackupStatus::isRunning() ||
        (preferences.lastActivity && isRecent(*preferences.lastActivity)))
        return false;
    try {
        disks::refresh(); // a share that doesn't answer must not hold up the look at the destinations
        // On a full disk the preferences may have missed the latest backup.
        for (const Destination& destination : preferences.destinations) {
            const std::optional<disks::Disk> disk = diskOf(destination);
            if (!disk || !disk->isAttached() || !files::isFolder(disk->point) || belongsToOtherComputer(disk->point))
                continue;
            const std::vector<StoredBackup> backups = backupsOn(disk->point);
            // One recent backup on any attached destination is enough to wait.
            if (const StoredBackup* newest = newestBackup(backups, now); newest && isRecent(newest->date))
                return false;
        }
    } catch (const std::runtime_error&) {
        // A backup to the disk that can't be read will report the reason, and the other disks get theirs.
    }
    return true;
}

void keepSchedule(const MachineLock& lock, const std::function<void()>& startBackup,
    const std::function<void(unsigned seconds)>& sleep)
{
    // The lock is checked at each look, every 5 s, but a backup is started only at every twelfth,
    // so about once a minute plus the time that the calls take. The first comes at once, as
    // `looks` starts at 0.
    for (int looks = 0; lock.isCurrent(); ++looks) {
        if (looks % looksBetweenBackups == 0) {
            try {
                // Read inside the `try`, so that preferences that can't be read are logged and
                // tried again a minute later instead of ending the scheduler.
                if (!BackupPreferences::read().isAutomatic)
                    return;
                startBackup();
            } catch (const std::exception& error) {
                Log("backupd").notice("no backup: ", Private{error.what()});
            }
        }
        sleep(secondsBetweenLooks);
    }
}

} // namespace platform::timemachine
