#pragma once

#include "Sources/Browse/ChangeCounts.h"
#include "Sources/Browse/ChangeListRow.h"
#include "Sources/StoreBrowser/IndexedChange.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace corvane {

class ChangeClassifier;

/// Classifies changes and merges those of the same path, which sets of nested scopes produce. A path keeps its first
/// certain entry (else its first one), and is shown if any of its entries is. Cancellable.
std::vector<IndexedChange> classifyAndMerge(std::vector<IndexedChange> changes, const ChangeClassifier& classifier);

/// One backup's classified changes: the shown ones, each package folded into one unit, and counts of the hidden ones.
struct BackupSummary {
    /// A package with shown changes inside.
    struct Package {
        std::string path;
        ChangeCounts counts;
        std::optional<IndexedChange> own; // the package's own entry, where that is shown
    };
    using Unit = std::variant<IndexedChange, Package>;

    /// Units as a list takes them.
    struct Values {
        std::vector<BrowseChange> changes;
        std::vector<FolderRow> packages;
        std::vector<BrowseChange> ownChanges; // of `packages`
    };

    std::vector<Unit> shown; // in the order of their paths' bytes
    ChangeCounts hidden;

    /// `merged`: from `classifyAndMerge`.
    static BackupSummary of(std::vector<IndexedChange> merged);

    std::int64_t shownCount() const { return static_cast<std::int64_t>(shown.size()); }
    /// Of the first `count` units.
    Values values(std::int64_t count, PathBackups& backups) const;
};

} // namespace corvane
