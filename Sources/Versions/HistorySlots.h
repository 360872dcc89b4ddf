#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Browse/FileHistory.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// A backup whose state for an item is to be settled, or a neighbour that bounds a run of such backups.
struct HistorySlot {
    BrowseBackup backup;
    std::string readPath; // the item's path in that backup
    bool isAnchor = false;
    std::optional<BackupObservation> value = std::nullopt;
    bool isSkipped = false; // given up for now

    bool isOpen() const { return !value && !isSkipped; }
};

/// One group for each run of unknown backups, with its known neighbours at the ends.
using HistorySlots = std::vector<std::vector<HistorySlot>>;
HistorySlots historySlots(const FileHistory& history, platform::Time now);

} // namespace corvane
