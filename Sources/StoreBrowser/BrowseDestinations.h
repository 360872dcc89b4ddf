#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace corvane {

struct MergedBackupList;

/// Which Time Machine destination holds each listed backup.
struct BrowseDestinations {
    struct Destination {
        std::string id;
        std::optional<std::string> name; // of its volume

        friend bool operator==(const Destination&, const Destination&) = default;
    };

    bool isMerged = false; // the list merges the backups of several destinations
    std::int64_t count = 1;
    std::map<std::int64_t, Destination> byKey; // empty below two destinations

    static BrowseDestinations single() { return {}; }
    /// Of two backups with the same key, or two destinations with the same ID, the first one counts.
    static BrowseDestinations fromList(const MergedBackupList& list);

    /// The volume names by backup key, as far as they are known.
    std::map<std::int64_t, std::string> names() const;

    friend bool operator==(const BrowseDestinations&, const BrowseDestinations&) = default;
};

} // namespace corvane
