#pragma once

#include "Platform/Foundation/PropertyList.h"
#include "Platform/Foundation/Time.h"
#include "Platform/Machine/MachineLock.h"

#include <cstdint>
#include <optional>
#include <string>

namespace platform::timemachine {

/// What a running backup does, by the names that `tmutil status` gives.
namespace phase {
inline constexpr const char* starting = "Starting";
inline constexpr const char* mounting = "MountingBackupVol";
inline constexpr const char* preparing = "PreparingSourceVolumes";
inline constexpr const char* findingChanges = "FindingChanges";
inline constexpr const char* sizingChanges = "SizingChanges";
inline constexpr const char* deletingOldBackups = "DeletingOldBackups";
inline constexpr const char* copying = "Copying";
inline constexpr const char* finishing = "Finishing";
inline constexpr const char* thinning = "ThinningPostBackup";
inline constexpr const char* stopping = "Stopping";
} // namespace phase

/// The status of the running backup, in a file that every program of the machine can read. The file counts only while
/// the backup's lock is held, so a killed backup leaves no stale status.
class BackupStatus {
public:
    /// Tries to take the backup lock; `isHeld` is false if another backup runs.
    BackupStatus();
    ~BackupStatus();
    BackupStatus(const BackupStatus&) = delete;
    BackupStatus& operator=(const BackupStatus&) = delete;

    bool isHeld() const { return static_cast<bool>(lock_); }

    void setDestination(const std::string& id, const std::string& mountPoint);
    /// From now on the backup doesn't need its disk.
    void clearDestination();
    void enter(const std::string& phase);
    /// Written a few times a second at most.
    void setProgress(double fraction, std::int64_t bytes, std::int64_t files);

    /// Whether `requestStop` was called since this backup began.
    bool isStopRequested() const;

    /// As `tmutil status -X` prints it.
    static PropertyList current();
    static bool isRunning() { return MachineLock::isTaken(lockName); }
    /// Asks the running backup to end. It does so at the next file.
    static void requestStop();

private:
    static constexpr const char* lockName = "backup";
    void write() const;

    MachineLock lock_;
    const std::string stopFile_;
    PropertyDictionary values_;
    Time lastWrite_;
};

} // namespace platform::timemachine
