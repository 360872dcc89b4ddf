#pragma once

#include "Sources/Browse/ChangeBrowsing.h"
#include "Sources/StoreBrowser/BrowserInputs.h"
#include "Sources/StoreBrowser/ChangeTimes.h"
#include "Sources/StoreBrowser/ClassificationCache.h"
#include "Sources/StoreBrowser/IndexReader.h"
#include "Sources/StoreBrowser/ListingCache.h"
#include "Sources/StoreBrowser/PendingBrowser.h"
#include "Sources/StoreBrowser/RiskCache.h"
#include "Sources/StoreBrowser/TimeCache.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Answers the requests of `ChangeBrowsing`, which describes them, from an opened change index, the journal and the
/// live file system. Nothing of a request outlives it but what the caches keep. Requests may run on several threads at
/// once.
///
/// Every request has two phases. The first reads the index through `IndexReader::consistently` and may be repeated. The
/// second holds no lock of the index: it adds times from the journal and waits for the pending snapshot.
class IndexBrowser {
public:
    explicit IndexBrowser(BrowserInputs inputs);

    std::vector<BrowseLocation> locations();
    std::vector<BrowseBackup> backups(const std::optional<std::string>& location);
    ChangeListing changes(const ChangeQuery& query);
    /// One level of a group's shown or hidden changes; without a folder, the top one.
    ChangeLevel level(const ChangeGroup::Header& header, const ChangeQuery& query,
        const std::optional<std::string>& folder, std::int64_t limit, bool isHidden);
    SearchListing search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides,
        std::optional<std::int64_t> hiddenLimit);
    FileHistory history(const std::string& path, const std::vector<BackupObservation>& observations);
    Glance glance(const GlanceQuery& query);
    RiskListing lastCopyAtRisk(const RiskQuery& query);
    std::optional<OlderChangesTarget> olderChanges(platform::Time before, const FolderOverrides& overrides);
    std::optional<PendingSummary> pendingSummary(const FolderOverrides& overrides);

    ChangeIndexStore& store() const { return reader_.store(); }
    std::int64_t visibilityResets() const { return cache_.visibilityResets(); }

private:
    using Context = ClassificationCache::Context;

    /// One backup of a request with its classified changes.
    struct Plan {
        BrowseBackup backup;
        ClassificationCache::SummaryKey summaryKey;
        ClassificationCache::SharedSummary summary;
    };

    static EntryKinds entryKinds(const ChangeQuery& query);

    IndexCoverage readCoverage(const BrowseBackupList& list) const;
    /// From the cache, else from the index. For the first phase.
    Plan plan(BrowseBackup backup, const IndexCoverage::Locations& locations, const IndexCoverage& coverage,
        const EntryKinds& kinds, const Context& context);
    /// For the second phase.
    ChangeTimes changeTimes(const std::vector<BrowseChange>& changes, const IndexCoverage& coverage);

    std::vector<ChangeGroup> backupGroups(const std::vector<Plan>& plans, const IndexCoverage& coverage,
        const IndexCoverage::Locations& locations, std::int64_t generation, std::int64_t remaining);
    void explainUnknownGroups(
        std::vector<ChangeGroup>& groups, const IndexCoverage& coverage, const IndexCoverage::Locations& locations);
    void timeGlance(Glance& glance, const IndexCoverage& coverage);

    const BrowserInputs inputs_;
    const IndexReader reader_;
    ClassificationCache cache_;
    ListingCache listings_;
    RiskCache riskCache_;
    TimeCache times_;
    PendingBrowser pending_; // last: its threads use the members above
};

} // namespace corvane
