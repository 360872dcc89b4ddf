#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/TreeCopy.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>

namespace platform::timemachine {

/// A place in the data volume's event stream.
struct EventPosition {
    std::uint64_t eventID = 0;
    std::string storeUUID; // empty: unknown, and then backups do not tell their place
};

struct BackupOptions {
    std::string destinationID; // empty: of the destinations that are there, the one whose turn it is
    std::optional<Time> at;    // the date that the backup gets, later than that of every other; nothing: now
    std::function<EventPosition()> eventPosition;
    /// Called when a phase begins and after every file; an exception ends the backup as an attempt.
    std::function<void(const std::string& phase, const CopyProgress&)> onStep;
    bool waitsForDisk = true; // the backup counts only when the disk has it all
};

struct FinishedBackup {
    std::string name;
    Time date;
    std::string destinationID;
    CopyProgress progress;
};

/// A backup that did not come about, with a reason that a person can read.
class BackupError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// Makes a backup of the data volume, from a local snapshot where the user's disk has room for one. Whatever happens on
/// the way, the earlier backups stay as they are, and a backup that can be seen is complete. Throws `BackupError`.
FinishedBackup backUp(const BackupOptions& options);

} // namespace platform::timemachine
