#pragma once

#include "Sources/Base/EventRange.h"
#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/StoreBrowser/BrowseDestinations.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace corvane {

/// What one request knows of the change index: its change sets at one moment, joined with the backups that Time Machine
/// lists. Immutable; pointers that it hands out live as long as it does. Backups are named by their `epochKey`.
class IndexCoverage {
public:
    /// The folders that a request browses.
    using Locations = std::vector<std::string>;

    /// A complete change set from which a backup's changes are read.
    struct Source {
        const ChangeSetRecord* set = nullptr;
        std::optional<std::string> under; // only the entries at and below this folder; absent: all
    };

    /// `sets`: newest first. `storedKeys`: the index's own backups, which stand in where `listedKeys` is empty.
    IndexCoverage(std::vector<ChangeSetRecord> sets, std::set<std::int64_t> listedKeys,
        const std::vector<std::int64_t>& storedKeys, BrowseDestinations destinations);

    /// The same sets and backups, as if they were on one destination.
    IndexCoverage withSingleDestination() const;

    const std::vector<ChangeSetRecord>& sets() const { return sets_; }
    /// The sets whose newer backup is `key`.
    const std::vector<ChangeSetRecord>& setsOf(std::int64_t key) const;
    const std::vector<ChangeSetRecord>& setsOfScope(const std::string& scope) const;
    /// Ascending.
    const Locations& scopes() const { return scopes_; }
    /// Every known backup, listed or thinned, ascending.
    const std::vector<std::int64_t>& allKeys() const { return allKeys_; }
    /// The listed backups; nothing where Time Machine lists none.
    const std::optional<std::set<std::int64_t>>& existing() const { return existing_; }
    const BrowseDestinations& destinations() const { return destinations_; }

    /// The one location that a request names, else every scope.
    Locations locations(const std::optional<std::string>& location) const;
    /// Whether the scope contains one of the locations or lies inside one.
    static bool meets(const std::string& scope, const Locations& locations);

    /// The backups that a change list shows, newest first: those before the index's first set are left out.
    std::vector<std::int64_t> shownKeys(const Locations& locations) const;
    std::vector<Source> sources(std::int64_t key, const Locations& locations) const;
    BrowseBackup browseBackup(std::int64_t key, const Locations& locations) const;

    /// The listed backups strictly between the set's two ends. Always empty unless the list is merged.
    std::span<const std::int64_t> listedKeysInside(const ChangeSetRecord& set) const;
    /// Of the complete sets that span a listed backup, the one that ends first; null where there is none.
    const ChangeSetRecord* longerSetAround(std::int64_t key, const Locations& locations) const;

    /// The backup's most trusted complete set whose scope contains the path; null where there is none.
    const ChangeSetRecord* coveringSet(const std::string& path, std::int64_t key) const;
    /// The events from which the backup's changes of the path were built.
    std::optional<EventRange> journalWindow(const std::string& path, std::int64_t key) const;
    /// The lowest event ID at which a complete set begins, or 0. Older boundary samples date no listed change.
    std::uint64_t sampleFloor() const;

private:
    BackupTrust trust(std::int64_t key, const Locations& locations) const;
    BackupMention mention(std::int64_t key) const;
    SpanningSet spanningSet(const ChangeSetRecord& set, std::span<const std::int64_t> inner) const;
    std::optional<SpanningSet> spanEndingAt(std::int64_t key, const Locations& locations) const;

    std::vector<ChangeSetRecord> sets_;
    std::map<std::int64_t, std::vector<ChangeSetRecord>> setsByKey_;
    std::map<std::string, std::vector<ChangeSetRecord>> byScope_;
    Locations scopes_;
    std::vector<std::int64_t> allKeys_;
    std::optional<std::set<std::int64_t>> existing_;
    BrowseDestinations destinations_;
    std::vector<std::int64_t> listed_;                          // `existing_` of a merged list, else empty
    std::map<std::int64_t, std::vector<std::size_t>> insideOf_; // by listed key: indexes of the sets that span it
};

inline bool isComplete(const ChangeSetRecord& set) { return set.status == ChangeSetRecord::Status::complete; }

} // namespace corvane
