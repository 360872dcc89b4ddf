#pragma once

#include "Platform/Foundation/Time.h"

#include <string>
#include <vector>

/// The backups on one volume, which is named by its mount point.
namespace platform::timemachine {

/// The extended attributes that Time Machine writes on a backup's folder.
namespace attribute {
inline constexpr const char* attemptStartEventID = "com.apple.timemachine.private.attemptstarteventid";
inline constexpr const char* startDate = "com.apple.backupd.SnapshotStartDate";           // microseconds since 1970
inline constexpr const char* completionDate = "com.apple.backupd.SnapshotCompletionDate"; // the same
// on each volume's folder
inline constexpr const char* lastEventID = "com.apple.backupd.SnapshotVolumeLastFSEventID";
inline constexpr const char* eventStoreUUID = "com.apple.backupd.SnapshotVolumeFSEventStoreUUID";
inline constexpr const char* homeFolder = "home-folder"; // its path below this folder
} // namespace attribute

/// The folder of a backup that holds the data volume.
inline constexpr const char* dataFolder = "Data";

/// One completed backup of an attached volume.
struct StoredBackup {
    std::string name;     // "2024-03-05-141502"
    Time date;            // when it was completed
    std::string snapshot; // the snapshot's folder, which holds only `folder`
    std::string folder;   // the backup: a folder for each volume
};

/// Oldest first.
std::vector<StoredBackup> backupsOn(const std::string& point);

/// Whether a backup is among those of its volume.
bool holds(const std::vector<StoredBackup>& backups, const StoredBackup& backup);

/// The newest backup, which later ones link to and which is never deleted; null if there is none.
const StoredBackup* newestBackup(const std::vector<StoredBackup>& backups, Time now);

/// Removes the remains of interrupted backups and deletions.
void removeUnfinishedBackups(const std::string& point);

/// The folder on the volume in which a running backup gathers its files.
std::string unfinishedBackupFolder(const std::string& point, Time begun);

/// A volume takes the backups of one computer, the first that backs up to it, so that no computer thins another's.
/// Others may read it. A computer is a machine root: after a lost home folder it counts as another one.
bool belongsToOtherComputer(const std::string& point);
/// Makes the volume and its backups this computer's.
void claimVolume(const std::string& point);
/// This computer's UUID, which is made on first use, and anew if it was damaged.
std::string computerUUID();

} // namespace platform::timemachine
