#pragma once

#include "Sources/Scanner/Pairs/PairFailures.h"
#include "Sources/Scanner/Pairs/PairOpening.h"
#include "Sources/Scanner/Pairs/PairSaving.h"
#include "Sources/Scanner/Pairs/SkippedFolders.h"
#include "Sources/Scanner/ScanSuspension.h"

#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What the walk of a pair needs of the scanner's other parts.
struct PairWalkServices {
    ScannerContext& context;
    OpenBackups& backups;
    DestinationCheck& destination;
    UserScans& userScans;
    PairOpening& opening;
    PairFailures& failures;
    PairSaving& saving;
    SkippedFolders& skippedFolders;
    ScanSuspension& suspension;
};

/// Compares the two backups of a pair for one time slice. What it found and what is still to do go into the scan store,
/// so that the next call, even after a restart, resumes from there. A finished pair is saved into the index at once.
///
/// The walk covers all of the scanner's scopes; `scopes` are those that the pair is saved for. `stored` is the pair in
/// the scan store, if it has it.
ScannerOutcome walkPair(const PairWalkServices& services, const ScanPair& pair, const std::vector<std::string>& scopes,
    const std::optional<BackupScanStore::PairScan>& stored);

} // namespace corvane
