#pragma once

#include "Platform/Events/EventHistory.h"
#include "Platform/Foundation/Time.h"
#include "Platform/Machine/BackupError.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/BackupReport.h"
#include "Platform/Machine/TreeCopy.h"

#include <functional>
#include <optional>
#include <string>

namespace platform::timemachine {

struct BackupOptions {
    std::string destinationID; // empty: of the available destinations, the one that has waited longest
    std::optional<Time> at;    // the date that the backup gets, later than that of every other; nothing: now
    /// For tests without an event service: the backup takes its event positions from this function.
    std::function<events::Position()> eventPosition;
    /// Called when a phase begins and after every copied item; an exception ends the backup.
    std::function<void(const std::string& phase, const CopyProgress&)> onStep;
    bool waitsForDisk = true; // false only in tests: a power loss could then damage the backup
};

struct FinishedBackup {
    std::string name;
    Time date;
    std::string destinationID;
    CopyProgress progress;
    BackupReport report;
};

/// Makes a backup of the data volume, from a local snapshot if the user's disk has room for one, and thins old backups
/// and snapshots. A backup that is visible is complete, and no failure damages an earlier one. The outcome is logged
/// and kept as `BackupReport::latest()`. Throws `BackupError`.
FinishedBackup backUp(const BackupOptions& options);

} // namespace platform::timemachine
