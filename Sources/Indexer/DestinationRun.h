#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Indexer/ChangeIndexer.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// One indexing run where backups go to several destinations: the index follows one merged list and remembers which
/// backups it accepted for each destination. A destination whose own list looks wrong is held: its last accepted
/// backups replace that list until it has a newer backup.
///
/// After `run` the scopes are updated, and when all of them succeeded, `accept` ends the run.
struct DestinationRun {
    MergedBackupList list;
    std::map<std::string, ChangeIndexer::Refusal> held; // those refused now
    std::set<std::string> notJudged;                    // the updates don't check their lists
    std::set<std::string> heldDestinations;
    bool newlyHeld = false;
    std::int64_t inserted = 0; // listed backups that the index had not met before

    /// Nothing where a single plain list is followed. Where destinations are held, `backups` changes accordingly.
    static std::optional<DestinationRun> run(const MergedBackupList& list, std::vector<BackupPoint>& backups,
        const std::vector<std::string>& scopes, ChangeIndexer& indexer, platform::Time now, const EngineLog& log);

    /// Remembers the backups as accepted. Returns whether a held destination was released.
    bool accept(const std::vector<BackupPoint>& backups, ChangeIndexStore& store, platform::Time now) const;

    /// The merged list as the index now has it; nothing where it can't be had.
    std::optional<MergedBackupList> rebuiltList(ChangeIndexStore& store, platform::Time now) const;
    /// A signature that changes whenever the merged list does.
    std::optional<std::string> listSignature(ChangeIndexStore& store, platform::Time now) const;
};

} // namespace corvane
