#pragma once

#include "Sources/Scan/BackupTreeError.h"
#include "Sources/Scan/ScanItem.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Returns true if the work should stop.
using StopTest = std::function<bool()>;

/// The contents of one mounted backup. Paths are those of the backup: "/" is its root. Failures are `BackupTreeError`s.
class BackupTree {
public:
    virtual ~BackupTree() = default;

    /// What the folder holds, in the order of the file system.
    std::vector<ScanItem> list(const std::string& path) const { return listInterruptible(path, nullptr); }
    /// Calls `shouldStop` before every 256th entry, and throws `ListingInterrupted` if it returns true.
    virtual std::vector<ScanItem> listInterruptible(const std::string& path, const StopTest& shouldStop) const = 0;

    /// The item at the path; nothing where the backup has none.
    virtual std::optional<ScanItem> item(const std::string& path) const = 0;

    virtual bool isStillMounted() const = 0;

    struct Comparison {
        std::vector<ScanItem> here;
        std::vector<ScanItem> there;
        std::int64_t listed = 0; // entries of both folders
    };
    /// Lists the folder in this backup and in another one. Files that are identical in both and have the same name may
    /// be left out, which lets an implementation skip their `stat` calls.
    virtual Comparison compare(const std::string& path, const BackupTree& other, const StopTest& shouldStop) const;
};

} // namespace corvane
