#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/Ports/BackupCatalog.h"
#include "Sources/Backups/Ports/CompareRunner.h"
#include "Sources/Backups/Ports/HistoryReplayer.h"
#include "Sources/Backups/Ports/JournalSource.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Indexer/ChangeSetBuilder.h"
#include "Sources/Indexer/ListRefusal.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

class LocalSnapshotSource;

/// Keeps the change index up to date with the backups that there are: one change set for every backup and scope, made
/// from the journal, or a record that says why there is none.
///
/// Not thread-safe, and no other process may write to the index meanwhile. Failures of the index, the journal and the
/// other collaborators propagate; what was written before them stays.
class ChangeIndexer {
public:
    using Refusal = ListRefusal;
    using IndexError = ChangeIndexerError;
    using Keys = std::vector<std::int64_t>;
    using DestinationOfKey = std::map<std::int64_t, std::string>;

    std::shared_ptr<ChangeIndexStore> store;
    std::shared_ptr<JournalSource> journal;
    std::shared_ptr<HistoryReplayer> replayer; // may be missing
    ChangeSetBuilder builder;
    std::shared_ptr<CompareRunner> compare;      // may be missing
    std::optional<std::string> currentStoreUUID; // of the event store that the journal records now
    platform::Clock now = platform::Time::now;

    /// Records the backups that the catalog lists, fills in missing fields from the index, and estimates unknown
    /// boundaries. Returns the backups that have a date, oldest first. Nothing is written if the catalog fails.
    std::vector<BackupPoint> recordBackupList(BackupCatalog& catalog, LocalSnapshotSource* localSnapshots);

    struct UpdateStats {
        std::int64_t spanningKept = 0; // sets that span several listed backups and could have been split
        std::int64_t split = 0;
        /// By destination: missing backups that count as thinned by the merged list alone.
        std::map<std::string, Keys> mergedWalkOnly;

        friend bool operator==(const UpdateStats&, const UpdateStats&) = default;
    };
    struct UpdateOptions {
        std::optional<std::int64_t> horizonPairs = std::nullopt; // build only this many of the newest sets
        bool skipsListChecks = false;
        std::set<std::string> notJudged = {}; // destinations whose lists are not checked
        std::function<void(std::int64_t done, std::int64_t total)> progress = nullptr;
        std::function<void(const UpdateStats&)> stats = nullptr; // called where destinations are tagged
    };
    /// Brings the scope's change sets up to date with these backups. Returns the sets that were built or marked. A list
    /// that looks wrong is refused with an `IndexError`, before anything is written.
    std::vector<ChangeSetRecord> update(
        const std::string& scope, const std::vector<BackupPoint>& backups, const UpdateOptions& options);

    /// Has the backup service compare the named backup with the one before it and stores the outcome as the backup's
    /// change set. A comparison that fails is stored too, unless there is a complete set already: that one stays, and
    /// the reason is thrown as an `IndexError`.
    ChangeSetRecord compareFallback(
        const std::string& scope, const std::string& name, const std::vector<BackupPoint>& backups);

    // MARK: Checks of backup lists

    /// Why the list looks wrong next to a scope's sets; nothing where it does not.
    static std::optional<Refusal> refusal(const std::vector<ChangeSetRecord>& sets, const Keys& listed);
    /// Like `refusal` for each destination in `judged`, using the destinations of the listed and the indexed backups.
    static std::map<std::string, Refusal> destinationRefusals(const std::vector<ChangeSetRecord>& sets,
        const Keys& listed, const DestinationOfKey& listedDestinations, const DestinationOfKey& indexedDestinations,
        const std::set<std::string>& judged);

    std::map<std::string, Refusal> scopeRefusals(
        const std::string& scope, const std::vector<BackupPoint>& backups, const std::set<std::string>& notJudged);
    /// Like `destinationRefusals`, over several scopes. A destination with a backup newer than its last accepted one is
    /// not refused.
    std::map<std::string, Refusal> runRefusals(const std::vector<std::string>& scopes,
        const std::vector<BackupPoint>& backups, const std::set<std::string>& notJudged);

    /// The list with the last accepted backups of these destinations in place of those that they list.
    std::vector<BackupPoint> substituteHeld(std::vector<BackupPoint> backups, const std::set<std::string>& held);
};

} // namespace corvane
