#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Backups/CompareEntry.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/ItemState.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

/// Checks the journal against Time Machine's own comparison of two backups: which changes do both report, and why does
/// only one of them report the others? All paths are given in one normalised form.
namespace corvane::Validation {

/// What is known of the two backups from elsewhere.
struct Facts {
    std::function<ItemState(const std::string& path)> olderState;
    std::function<ItemState(const std::string& path)> newerState;
    /// The subset of `paths` that is excluded from backups.
    std::function<std::set<std::string>(const std::set<std::string>& paths)> excluded;
    /// Whether the path changed just before the older backup or just after the newer one.
    std::function<bool(const std::string& path)> touchedInAdjacentInterval;
};

/// Why the comparison lacks a path of the journal.
enum class JournalOnly {
    excluded,          // the path or an ancestor is excluded
    transient,         // it came and went between the backups
    metadataOnly,      // the journal saw no change of its contents
    unchangedInBackup, // both backups have it
    other,
};
constexpr auto caseNames(JournalOnly)
{
    return std::to_array<std::string_view>({"excluded", "transient", "metadataOnly", "unchangedInBackup", "other"});
}

/// Why the journal lacks a path of the comparison.
enum class CompareOnly {
    excluded,
    boundary,      // it changed close to one of the backups
    parentTouched, // the journal saw a change in its folder
    missed,
};
constexpr auto caseNames(CompareOnly)
{
    return std::to_array<std::string_view>({"excluded", "boundary", "parentTouched", "missed"});
}

struct Report {
    std::int64_t journalPaths = 0;
    std::int64_t journalIgnoredDirEvents = 0; // folders in which only something else changed: not among the paths
    std::int64_t journalMatched = 0;
    std::map<JournalOnly, std::vector<std::string>> journalOnly; // the lists of both maps are ascending
    std::int64_t compareContent = 0;
    std::int64_t compareCovered = 0;
    std::int64_t compareCoveredByAncestor = 0; // of those, by a folder that came, went or moved as a whole
    std::int64_t compareMetadataOnly = 0;      // changes of nothing but metadata, which are counted apart
    std::int64_t compareMetadataCovered = 0;
    std::int64_t compareIgnoredDirChanges = 0; // changed folders: not among the other counts
    std::map<CompareOnly, std::vector<std::string>> compareOnly;
    std::vector<std::string> compareOnlyMetadata; // in the comparison's order

    /// Ratios from 0 to 1; nothing if the denominator is 0.
    std::optional<double> journalMatchRate() const;
    /// Without what no comparison can report: excluded and transient items.
    std::optional<double> journalMatchRateExplained() const;
    std::optional<double> compareCoverage() const;
    /// With the items whose folders the journal saw touched.
    std::optional<double> compareCoverageWithParents() const;
    /// Of contents and metadata.
    std::optional<double> overallCoverage() const;

    friend bool operator==(const Report&, const Report&) = default;
};

/// `events` lie between the two backups that `entries` compare.
Report validate(const std::vector<ChangeEvent>& events, const std::vector<CompareEntry>& entries, const Facts& facts);

} // namespace corvane::Validation
