#pragma once

#include "Sources/Scanner/Pairs/ScanPair.h"
#include "Sources/Scanner/ScannerContext.h"
#include "Sources/Scanner/ScannerOutcome.h"
#include "Sources/Scanner/UserScans.h"

#include <cstdint>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// Moves finished scans from the scan store into the change index. A scan is deleted from the scan store only after the
/// index has it.
class PairSaving {
public:
    PairSaving(ScannerContext& context, UserScans& userScans) : context_(context), userScans_(userScans) {}

    /// `listed`: Time Machine's backups now. A pair whose backups are no longer neighbours is dropped.
    ScannerOutcome save(
        const ScanPair& pair, const std::vector<std::string>& scopes, const std::set<std::int64_t>& listed);
    /// Deletes a pair with its scan, as far as that can be done.
    void drop(BackupScanStore::PairKeys keys) const;

private:
    ScannerOutcome save(const ScanPair& pair, const std::vector<std::string>& scopes);
    std::vector<ScanSetSave> sets(
        const ScanPair& pair, const std::vector<std::string>& scopes, const BackupScanStore::PairScan& scan) const;
    std::string note(const BackupScanStore::PairScan& scan) const;

    ScannerContext& context_;
    UserScans& userScans_;
};

} // namespace corvane
