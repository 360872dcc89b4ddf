#pragma once

#include "Sources/Scan/BackupTree.h"
#include "Sources/Scan/ReservoirPick.h"
#include "Sources/Scan/ScanRow.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What one job of a scan found.
struct ScanStep {
    std::vector<ScanRow> rows; // these lists are in the order of the items' names
    std::vector<ScanJob> jobs;
    std::int64_t visited = 0;
    std::vector<std::string> skipped;     // folders that are the same in both backups
    std::optional<BackupTreeError> error; // a folder that can't be read; then there are neither rows nor jobs
    bool rootMissingInReference = false;

    friend bool operator==(const ScanStep&, const ScanStep&) = default;
};

/// A scan that was done at once and kept in memory.
struct InMemoryScan {
    std::vector<ScanRow> rows;
    std::int64_t visited = 0;
    std::int64_t skippedFolders = 0;
    std::vector<BackupTreeError> errors;
    bool isTruncated = false;
    std::vector<std::string> unreached; // folders that a truncated scan left out
    std::optional<std::string> pickedSkipped;
};

/// Compares the trees of two backups, one folder at a time. A folder that has the same inode in both is the same folder
/// and isn't entered. There is no state between jobs, so the caller may stop after any job and resume later.
///
/// Folders that can't be read are part of the result. Exceptions end the scan: a `BackupTreeError` that is not lasting,
/// and `ListingInterrupted`.
struct TreeScan {
    std::shared_ptr<const BackupTree> target; // the one that the rows describe
    std::shared_ptr<const BackupTree> reference;
    bool targetIsOlder = false;
    /// Also lists what is inside of folders that only one backup has.
    bool recordUnitContents = false;

    /// Begins a scan of what lies below `root`.
    ScanStep list(const std::string& root) const;
    /// Does one job.
    ScanStep step(const ScanJob& job, const StopTest& shouldStop) const;

    static std::string childPath(const std::string& folder, const std::string& name);

    /// Scans everything below the roots in one call, up to `maxVisits` items; nothing if it was stopped. `shouldStop`
    /// is called before each job, and also within listings unless these have their own test.
    std::optional<InMemoryScan> inMemoryScan(const std::vector<std::string>& roots, std::int64_t maxVisits,
        ReservoirPick pick, const StopTest& shouldStop, const StopTest& shouldStopListing = nullptr) const;

private:
    ScanStep compareFolder(const std::string& folder, const StopTest& shouldStop) const;
    ScanStep walkFolder(const ScanJob& job, const StopTest& shouldStop) const;
    void addDifference(std::string path, const ScanItem& ours, const ScanItem& theirs, ScanStep& step) const;
    /// An item that only one of the backups has.
    void addMissing(std::string path, const ScanItem& item, bool isOurs, ScanStep& step) const;
    ScanChange changeOfMissing(bool isOurs) const;
};

} // namespace corvane
