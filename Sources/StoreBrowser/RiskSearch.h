#pragma once

#include "Sources/Base/FolderMoves.h"
#include "Sources/Browse/Glance/GlanceFolders.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"
#include "Sources/Health/ThinningRules.h"
#include "Sources/Pending/PlaceholderScan.h"
#include "Sources/StoreBrowser/IndexReader.h"
#include "Sources/StoreBrowser/PathBackups.h"

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One search for the documents whose last backed-up copy is about to go. Candidates are the documents that were
/// removed after a backup that Time Machine will delete, and those that this computer has only as cloud placeholders.
/// Runs inside `IndexReader::consistently`, is cancellable, and fetches no placeholder.
class RiskSearch {
public:
    /// Only so many candidates, the first by path, get a history.
    static constexpr std::size_t maxCandidates = 2'000;

    struct Result {
        std::vector<RiskItem> items; // unranked
        bool isPartial = false;      // there were too many candidates
    };

    /// All references must outlive it. `backupDates`: those of the one destination; not empty.
    RiskSearch(const IndexReader& reader, const IndexCoverage& coverage, const ChangeClassifier& classifier,
        FileSystemProbe& files, const std::vector<platform::Time>& backupDates, platform::Time now);

    Result run(const std::vector<PlaceholderScan::Found>& placeholders);

private:
    /// By path: the newest removal; nothing for a placeholder.
    using Candidates = std::map<std::string, std::optional<IndexedChange>>;

    bool mayLoseOlderBackup(const ChangeSetRecord& set) const;
    Candidates removedDocuments();
    void dropSurvivors(Candidates& candidates);
    void addPlaceholders(Candidates& candidates, const std::vector<PlaceholderScan::Found>& placeholders);
    bool isOwnDocument(const std::string& path, bool isFolder);
    bool isMissing(const std::string& path) const;
    std::string placeOf(const std::string& path, const IndexedChange& removal) const;
    std::optional<RiskItem> assess(FileHistory history, const std::optional<IndexedChange>& removal);

    const IndexReader& reader_;
    const IndexCoverage& coverage_;
    const ChangeClassifier& classifier_;
    FileSystemProbe& files_;
    const ThinningRules rules_;
    const std::optional<OldestDeletions> oldestDeletions_;
    const GlanceBuilder::FolderTest isProjectFolder_;
    GlanceFolders folders_;
    FolderMoves folderMoves_; // by the backup that first shows them
    PathBackups backups_;
};

} // namespace corvane
