#pragma once

#include "Sources/Browse/UnknownReason.h"
#include "Sources/Scan/BackfillPlan.h"
#include "Sources/StoreBrowser/IndexCoverage.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace corvane {

/// Why the index does not know a backup's changes, and whether the backup scanner will fill them in. Lives for one
/// request.
class UnknownBackups {
public:
    /// `scanner`: nothing where no scanner runs.
    UnknownBackups(const IndexCoverage& coverage, const IndexCoverage::Locations& locations,
        const std::optional<BackfillPlan::Context>& scanner, platform::Time now);

    /// Never empty; the most telling reason comes first.
    std::vector<UnknownReason> reasons(std::int64_t key, const PrunedRangeTest& isPruned) const;

    /// The scanner would build the backup's set, but does not run over several destinations.
    bool waitsForSingleDestination(std::int64_t key) const;
    /// The backup's changes will become known without the user's help.
    bool fillsInByItself(std::int64_t key) const;

private:
    bool awaitsScan(std::int64_t key) const;
    std::optional<std::int64_t> previousListedKey(std::int64_t key) const;
    const ChangeSetRecord* setOfScope(std::int64_t key, const std::string& scope) const;

    const IndexCoverage& coverage_;
    const IndexCoverage::Locations& locations_;
    const platform::Time now_;
    const bool hasScanner_;
    const bool hasLocalDisk_;
    const bool hasSeveralDestinations_;
    const std::int64_t horizonStart_; // older backups are the scanner's, newer ones the indexer's
    std::vector<std::string> scopes_; // the scanner's that meet the locations
};

} // namespace corvane
