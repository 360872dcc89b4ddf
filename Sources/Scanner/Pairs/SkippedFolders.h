#pragma once

#include "Sources/Scan/SkippedFolderCheck.h"
#include "Sources/Scanner/Pairs/ScanPair.h"
#include "Sources/Scanner/ScannerContext.h"

#include <cstdint>
#include <string>

namespace corvane {

/// Scans leave out a folder that has the same inode in both backups. All of their work rests on that, so one such
/// folder of each is looked into.
class SkippedFolders {
public:
    explicit SkippedFolders(ScannerContext& context) : context_(context) {}

    /// Whether the folder differs all the same. A check that can't be made, or recorded, says nothing. For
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
