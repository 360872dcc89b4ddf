#pragma once

#include "Platform/Foundation/Time.h"

#include <string>
#include <vector>

namespace platform::timemachine {

/// What Time Machine writes beside a backup's files, for whoever reads backups.
namespace attribute {
inline constexpr const char* attemptStartEventID = "com.apple.timemachine.private.attemptstarteventid";
inline constexpr const char* startDate = "com.apple.backupd.SnapshotStartDate";           // microseconds since 1970
inline constexpr const char* completionDate = "com.apple.backupd.SnapshotCompletionDate"; // the same
// on each volume's folder
inline constexpr const char* lastEventID = "com.apple.backupd.SnapshotVolumeLastFSEventID";
inline constexpr const char* eventStoreUUID = "com.apple.backupd.SnapshotVolumeFSEventStoreUUID";
} // namespace attribute

/// The folder of a backup that holds the data volume.
inline constexpr const char* dataFolder = "Data";

/// One completed backup of an attached volume.
struct StoredBackup {
    std::string name;     // "2024-03-05-141502"
    Time date;            // when it was completed
    std::string snapshot; // the snapshot's folder, which only holds the backup
    std::string folder;   // the backup: a folder for each volume
};

/// The backups on the volume mounted at `point`, oldest first.
std::vector<StoredBackup> backupsOn(const std::string& point);

/// Deletes a backup. Others keep all their files.
void deleteBackup(const StoredBackup& backup);

/// The bytes that deleting these backups would free: of files that no other backup holds.
std::int64_t reclaimableBytes(const std::vector<StoredBackup>& backups);

/// Removes what backups and deletions left behind that did not come to their end.
void removeUnfinishedBackups(const std::string& point);

/// Where a running backup gathers its files, on the volume itself.
std::string unfinishedBackupFolder(const std::string& point, Time begun);

} // namespace platform::timemachine
