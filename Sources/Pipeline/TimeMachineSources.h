#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Backups/Ports/BackupCatalog.h"
#include "Sources/Backups/Ports/ExclusionChecker.h"
#include "Sources/Backups/Ports/LocalSnapshotSource.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Backups/TimeMachine/TMPreferences.h"
#include "Sources/Health/BackupLeftovers.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class ChangeIndexStore;

/// A cheap fingerprint of the backup list, to detect changes.
struct BackupListHead {
    std::optional<platform::Time> latest; // the newest backup
    std::optional<std::string> signature; // changes with the list

    friend bool operator==(const BackupListHead&, const BackupListHead&) = default;
};

/// How the engine sees Time Machine. Every call reads afresh, may block and come from any thread, and throws what went
/// wrong. The change index has the tags of the destinations.
struct TimeMachineSources {
    using Index = std::shared_ptr<ChangeIndexStore>;

    std::function<std::shared_ptr<BackupCatalog>(const std::optional<std::string>& storeUUID, const Index&)>
        makeCatalog;
    std::shared_ptr<LocalSnapshotSource> localSnapshots; // may be missing
    std::function<BackupListHead(ChangeIndexStore&)> listCheck;
    std::function<MergedBackupList(ChangeIndexStore&)> backupList;
    std::function<std::shared_ptr<ExclusionChecker>()> exclusions; // a new one for each indexing run
    std::function<std::vector<TMDestination>()> destinations;
    BackupLeftovers::Sources leftovers;

    /// Time Machine as this computer has it.
    static TimeMachineSources live(const std::string& preferencesPath = TMPreferences::filePath());
};

} // namespace corvane
