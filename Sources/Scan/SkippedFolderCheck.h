#pragma once

#include "Sources/Scan/BackupTree.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Whether a folder that scans skip, because it has the same inode in two backups, really holds the same in both.
struct SkippedFolderCheck {
    struct Mismatch {
        std::string category; // "differs", "onlyOlder", "onlyNewer"
        std::string path;
        std::string detail;

        friend bool operator==(const Mismatch&, const Mismatch&) = default;
    };

    std::string path;
    std::int64_t entries = 0;         // compared, of both backups
    std::vector<Mismatch> mismatches; // the first ones
    std::int64_t mismatchCount = 0;
    std::map<std::string, std::int64_t> categoryCounts;
    std::int64_t errors = 0; // folders that can't be read
    bool isPartial = false;  // there was more than `maxEntries`

    /// Nothing when it was stopped; the tests are those of `TreeScan::inMemoryScan`. Throws when a backup is gone.
    static std::optional<SkippedFolderCheck> run(const std::string& path, const BackupTree& older,
        const BackupTree& newer, std::int64_t maxEntries, std::int64_t maxSamples, const StopTest& shouldStop,
        const StopTest& shouldStopListing = nullptr);

    static std::string mismatchDetail(const ScanItem& older, const ScanItem& newer);

    friend bool operator==(const SkippedFolderCheck&, const SkippedFolderCheck&) = default;

private:
    class Run;
};

} // namespace corvane
