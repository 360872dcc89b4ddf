#pragma once

#include "Platform/Machine/BackupError.h"
#include "Platform/Machine/MachineLock.h"

#include <functional>

/// Automatic backups. The program `backupd` makes them; one runs for each machine.
namespace platform::timemachine {

/// Turns automatic backups on or off. Turning them on starts `backupd`, and throws `BackupError` if it doesn't come up.
void setAutomaticBackups(bool isOn);

/// Whether automatic backups are on, none is running, and the interval has passed since the last one began or ended.
bool isBackupDue();

/// What `backupd` does: calls `startBackup` every minute, whether or not the last call threw, until automatic backups
/// are turned off or the machine is gone, and the scheduler's lock with it.
void keepSchedule(const MachineLock& lock, const std::function<void()>& startBackup,
    const std::function<void(unsigned seconds)>& sleep);

} // namespace platform::timemachine
