#pragma once

#include "Sources/Browse/BrowseLocation.h"
#include "Sources/Browse/ChangeListing.h"
#include "Sources/Browse/FileHistory.h"
#include "Sources/Browse/Glance/Glance.h"
#include "Sources/Browse/Glance/GlanceQuery.h"
#include "Sources/Browse/SearchListing.h"
#include "Sources/Index/BackupObservation.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

class ChangeClassifier;
struct RiskListing;
struct RiskQuery;

/// How the browser reads what the engine knows. Everything but `homeDirectory` and `classifier` blocks, may throw, and
/// may be called from several threads at once.
class ChangeBrowsing {
public:
    virtual ~ChangeBrowsing() = default;

    /// Constant for the source's lifetime.
    virtual std::string homeDirectory() const = 0;

    /// The locations in the sidebar.
    virtual std::vector<BrowseLocation> locations() = 0;

    /// In any order, each with its trust as seen from the location; without one, from all of the source's.
    virtual std::vector<BrowseBackup> backups(const std::optional<std::string>& location) = 0;

    /// Newest backup first, runs of unknown backups folded.
    virtual ChangeListing changes(const ChangeQuery& query) = 0;

    /// One level of a group's hidden changes, under `folder` or at the top. At most `limit` single changes; folders are
    /// always there.
    virtual ChangeLevel hiddenLevel(const ChangeGroup::Header& header, const ChangeQuery& query,
        const std::optional<std::string>& folder, std::int64_t limit) = 0;

    /// Like `hiddenLevel`, for the shown changes; "/" is the top.
    virtual ChangeLevel level(
        const ChangeGroup::Header& header, const ChangeQuery& query, const std::string& folder, std::int64_t limit) = 0;

    /// Items whose own name contains the text: at most `limit` shown ones, then at most `hiddenLimit` hidden ones
    /// (without it: as many as the shown ones leave room for). Nothing for a text of spaces alone.
    virtual SearchListing search(const std::string& text, std::int64_t limit, const FolderOverrides& overrides = {},
        std::optional<std::int64_t> hiddenLimit = std::nullopt) = 0;

    /// `observations`: what was read of the item in backups, taken as facts beside those of the source.
    virtual FileHistory history(const std::string& path, const std::vector<BackupObservation>& observations = {}) = 0;

    virtual Glance glance(const GlanceQuery& query) = 0;

    /// The default implementation returns an empty listing.
    virtual RiskListing lastCopyAtRisk(const RiskQuery& query);

    /// The newest backup before `before` that has something to show. The default implementation reads the whole
    /// listing.
    virtual std::optional<OlderChangesTarget> olderChanges(platform::Time before, const FolderOverrides& overrides);

    /// What is shown and hidden, for this source's home folder. The default implementation looks at the live file
    /// system.
    virtual ChangeClassifier classifier(const FolderOverrides& overrides);
};

} // namespace corvane
