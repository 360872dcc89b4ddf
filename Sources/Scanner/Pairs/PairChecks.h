/*
 * Declares the checker that picks a due journal set, walks one of its backups and stores how far
 * scan and index agree. Choosing a set changes nothing; running a check updates the time of the
 * last attempt, the failure count and the scanner's state. The opened backups, the skipped folders
 * and the suspension belong to the caller and are shared by reference.
 */
#pragma once

#include "Sources/Scan/ScanIndexComparison.h"
#include "Sources/Scan/TreeScan.h"
#include "Sources/Scanner/Pairs/BackupScanPlan.h"
#include "Sources/Scanner/Pairs/PairCheckFailures.h"
#include "Sources/Scanner/Pairs/PairOpening.h"
#include "Sources/Scanner/Pairs/SkippedFolders.h"
#include "Sources/Scanner/ScanSuspension.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Compares change sets that came from the journal with the backups themselves, one now and then.
class PairChecks {
public:
    // All arguments are kept as references and must outlive this object.
    PairChecks(ScannerContext& context, OpenBackups& backups, PairOpening& opening, SkippedFolders& skippedFolders,
        ScanSuspension& suspension)
        : context_(context),
          backups_(backups),
          opening_(opening),
          skippedFolders_(skippedFolders),
          suspension_(suspension),
          failures_(context)
    {}

    /// The set that is due for a check, if any. `records` are the index's sets by scope.
    std::optional<BackupScanPlan::IndexedPair> next(
        const BackfillPlan::RecordsByScope& records, const std::set<std::int64_t>& listed, platform::Time now) const;

    /// `records` are the sets of the pair's scope.
    ScannerOutcome run(
        const BackupScanPlan::IndexedPair& indexed, const ScanPair& pair, const std::vector<ChangeSetRecord>& records);

private:
    /// Consecutive checks alternate the backup that they walk.
    enum class Orientation { forward, backward };
    // In the order of the enumerators. The names go into the stored checks and the log.
    friend constexpr auto caseNames(Orientation) { return std::to_array<std::string_view>({"forward", "backward"}); }

    // One walk and what is needed to judge it afterwards. endedAtStart is the count of ended
    // sessions from before the opening, against which the stop conditions are asked.
    struct Walk {
        InMemoryScan found;
        Orientation orientation = Orientation::forward;
        platform::Time start;
        std::int64_t endedAtStart = 0;
    };

    // Depends on the number of checks made so far, so it changes as soon as a result is stored.
    Orientation nextOrientation() const;
    // Needs both trees open. Exceptions are left to run(), which tells a vanished backup from a
    // real failure.
    ScannerOutcome check(const BackupScanPlan::IndexedPair& indexed, const ScanPair& pair, const PairTrees& trees,
        const std::vector<ChangeSetRecord>& records, std::int64_t endedAtStart);
    ScannerOutcome recordUnreadable(const BackupScanPlan::IndexedPair& indexed, const ScanPair& pair, const Walk& walk);
    void recordComparison(const BackupScanPlan::IndexedPair& indexed, const Walk& walk,
        const ScanIndexComparison& comparison, std::int64_t indexEntries);
    void report(const ScanPair& pair, const Walk& walk, const ScanIndexComparison& comparison);
    BackupScanStore::Check record(const BackupScanPlan::IndexedPair& indexed, const Walk& walk) const;
    // Paths that the adjacent sets of the scope contain, given to the comparison along with the
    // set's own entries.
    std::set<std::string> neighbourPaths(std::int64_t setID, const std::vector<ChangeSetRecord>& records) const;

    ScannerContext& context_;
    OpenBackups& backups_;
    PairOpening& opening_;
    SkippedFolders& skippedFolders_;
    ScanSuspension& suspension_;
    PairCheckFailures failures_;
    // Kept in memory only: after a restart the stored checks alone decide when the next one is
    // due. Reset when a walk is stopped.
    std::optional<platform::Time> lastAttempt_;
};

} // namespace corvane
