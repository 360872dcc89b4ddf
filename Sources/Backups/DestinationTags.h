#pragma once

#include "Platform/Foundation/Time.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// What the change index remembers of the backup destinations that it has met. Backups are named by their `epochKey`.
struct DestinationTags {
    struct Row {
        std::string id;
        platform::Time firstSeen;
        std::optional<platform::Time> missingSince; // since when the preferences lack it
        std::optional<platform::Time> heldSince;    // since when its last accepted backups replace its list

        friend bool operator==(const Row&, const Row&) = default;
    };

    std::map<std::string, Row> destinations;
    /// By destination, ascending: the backups that the last accepted indexing run accepted.
    std::map<std::string, std::vector<std::int64_t>> accepted;
    /// By destination, ascending: every backup ever listed with it that the index still knows.
    std::map<std::string, std::vector<std::int64_t>> tagged;

    friend bool operator==(const DestinationTags&, const DestinationTags&) = default;
};

} // namespace corvane
