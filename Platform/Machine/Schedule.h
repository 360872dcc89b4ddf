#pragma once

/// Automatic backups. The program `backupd` makes them; one runs for each machine.
namespace platform::timemachine {

/// Turns automatic backups on or off. Turning them on starts `backupd`, and throws `BackupError` if it doesn't come up.
void setAutomaticBackups(bool isOn);

/// Whether automatic backups are on, none is running, and the interval has passed since the last one began or ended.
bool isBackupDue();

} // namespace platform::timemachine
