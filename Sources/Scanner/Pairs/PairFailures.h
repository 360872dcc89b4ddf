#pragma once

#include "Sources/Scanner/Pairs/ScanPair.h"
#include "Sources/Scanner/ScannerContext.h"
#include "Sources/Scanner/ScannerOutcome.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

namespace corvane {

/// Pairs whose backups can't be used: when each is tried again, and when one is given up.
class PairFailures {
public:
    explicit PairFailures(ScannerContext& context) : context_(context) {}

    /// Seconds until the pair may be tried again; nothing when it may be now.
    std::optional<double> remainingWait(const BackupScanStore::PairScan& pair, platform::Time now) const;
    /// Reports a pair that has kept failing for a day, once.
    void noteStuck(const BackupScanStore::PairScan& pair);

    /// `scopes`: those for which the index is told when the pair is given up. A permanent failure is one that a retry
    /// won't fix.
    ScannerOutcome record(
        const ScanPair& pair, const std::vector<std::string>& scopes, const LogText& message, bool isPermanent);

private:
    std::optional<std::int64_t> count(const ScanPair& pair, const LogText& message, bool isPermanent);
    ScannerOutcome giveUp(
        const ScanPair& pair, const std::vector<std::string>& scopes, const LogText& message, std::int64_t failures);

    ScannerContext& context_;
    std::set<std::tuple<std::int64_t, std::int64_t, std::int64_t>> reported_; // keys, and since when it failed
    std::optional<std::string> loggedStoreError_;
};

} // namespace corvane
