#pragma once

#include "Sources/Scan/SkippedFolderCheck.h"
#include "Sources/Scanner/Pairs/ScanPair.h"
#include "Sources/Scanner/ScannerContext.h"

#include <cstdint>
#include <string>

namespace corvane {

/// Scans skip a folder that has the same inode in both backups. Their correctness depends on that assumption, so one
/// skipped folder of each scan is spot-checked.
class SkippedFolders {
public:
    explicit SkippedFolders(ScannerContext& context) : context_(context) {}

    /// Whether the folder's contents differ despite the equal inode. False if the check can't be made or recorded. For
    /// `endedAtStart` see `ScannerContext::mustStop`.
    bool isDifferent(
        const std::string& folder, const ScanPair& pair, const PairTrees& trees, std::int64_t endedAtStart);

    /// The configured scope that holds the path.
    std::string scopeOf(const std::string& path) const;

private:
    void record(const SkippedFolderCheck& check, const ScanPair& pair, platform::Time start) const;

    ScannerContext& context_;
};

} // namespace corvane
