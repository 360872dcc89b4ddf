#pragma once

#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/CopyRecord.h"

#include <string>
#include <vector>

/// After a loss, the backup before it may hold the only copy of the user's files, until they are copied back. So two
/// kinds of backup are spared: the last one before another computer took the volume over, and the last one before most
/// files went (`hasLostMostFiles`). Neither thinning nor making room deletes them until 30 days after the next backup.
/// Their marks lie on the volume, one each, so that no mark lifts another.
namespace platform::timemachine {

/// The volume's spared backups, oldest first. Throws `SystemError` if that can't be told.
std::vector<StoredBackup> sparedBackups(const std::string& point, Time now);

/// Marks the volume's last backup. Where one dated far ahead may be the last, both are marked. Their 30 days begin with
/// the next call of `beginSparing`. Throws `SystemError`.
void spareLastBackup(const std::string& point, Time now);

/// Begins the 30 days of newly marked backups at `date`, that of a backup made since.
void beginSparing(const std::string& point, Time date);

} // namespace platform::timemachine
