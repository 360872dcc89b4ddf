#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/FileStat.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Pending/PendingItems.h"
#include "Sources/Pending/PlaceholderScan.h"
#include "Sources/Scan/BackfillPlan.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

/// The callbacks through which the browser learns what the store file does not hold. They may block and are called on
/// any thread, with no lock of the browser held.
namespace corvane {

/// The dates of the backups that Time Machine lists now, of all destinations.
using BackupDatesProvider = std::function<std::vector<platform::Time>()>;

/// The backups of all destinations; nothing where they can't be read. `index` has the destination tags and may be null.
using BackupListProvider = std::function<std::optional<MergedBackupList>(ChangeIndexStore* index)>;

/// A backup as it describes itself, for this event store; nothing where it can't be read now.
using BackupPointProvider =
    std::function<std::optional<BackupPoint>(platform::Time date, const std::optional<std::string>& storeUUID)>;

/// The state of these paths in a backup; nothing where the backup can't be read.
using BoundaryStatesProvider =
    std::function<std::optional<BackupStates>(const BrowseBackup& backup, const std::vector<std::string>& paths)>;

/// The inputs of the backup scanner's plan; nothing where no scanner runs.
using BackfillProvider = std::function<std::optional<BackfillPlan::Context>()>;

using PlaceholderProvider = std::function<std::optional<PlaceholderScan::Result>()>;

} // namespace corvane
