#pragma once

#include "Platform/Disks/DiskRegistry.h"
#include "Platform/Foundation/Time.h"
#include "Platform/Machine/BackupVolume.h"
#include "Platform/Machine/TreeCopy.h"

#include <functional>
#include <string>
#include <vector>

namespace platform::timemachine {

/// Makes room on a disk for the copy of a new backup. The oldest backups go, but never the newest, a spared one or one
/// in use, and none where that wouldn't be enough. What the copy links to the backups that stay takes no room.
class BackupRoom {
public:
    struct Steps {
        std::function<void()> whileMeasuring; // may throw
        std::function<void()> willDelete;     // before the first deletion
        std::function<void()> hasDeleted;
    };
    /// `copy` is complete but for `furtherEarlier`, which `make` fills in.
    BackupRoom(const disks::Disk& disk, Time now, TreeCopy& copy, Steps steps);

    /// Deletes what has to go, and names the other backups in `furtherEarlier`. Throws `SystemError` if there is no
    /// room, or `BackupError` if spared backups take it.
    void make();

    /// Has `make` ask for more, after a copy has filled the disk. False if another copy would do so too.
    bool askForMore();

private:
    std::vector<std::string> dispensable(
        const std::vector<StoredBackup>& backups, const std::vector<StoredBackup>& spared) const;
    CopyNeeds measure(const TreeCopy& copy) const;
    [[noreturn]] void fail(const std::vector<StoredBackup>& backups, const std::vector<StoredBackup>& spared) const;

    const disks::Disk& disk_;
    const Time now_;
    TreeCopy& copy_;
    const Steps steps_;
    Space measured_;
    Space available_; // when `make` was done
    Space least_;     // to ask for
};

} // namespace platform::timemachine
