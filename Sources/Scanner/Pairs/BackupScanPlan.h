#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Scan/BackfillPlan.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

/// When the scanner checks a change set that came from the journal against the backups, and which one.
namespace corvane::BackupScanPlan {

struct IndexedPair {
    std::string scope;
    std::int64_t olderKey = 0;
    std::int64_t newerKey = 0;
    std::int64_t setID = 0;

    BackfillPlan::PairKeys keys() const { return {olderKey, newerKey}; }

    friend bool operator==(const IndexedPair&, const IndexedPair&) = default;
};

/// The records that are stored, in their order.
std::vector<IndexedPair> pairsWithSetID(const std::vector<ChangeSetRecord>& records, const std::string& scope);

/// Seconds between two checks: longer after enough successful ones. `outcomes` are those of the earlier checks, oldest
/// first.
double checkInterval(
    const std::vector<std::string>& outcomes, std::int64_t relaxAfter, double interval, double relaxedInterval);

/// The newest candidate that is listed and has not been checked; nothing where the last check is not long enough ago.
std::optional<IndexedPair> nextPairCheck(const std::vector<IndexedPair>& candidates,
    const std::set<std::int64_t>& listed, const std::set<BackfillPlan::PairKeys>& checked,
    std::optional<platform::Time> lastCheck, platform::Time now, double interval);

} // namespace corvane::BackupScanPlan
