#pragma once

#include "Sources/Base/SharedOptional.h"
#include "Sources/Browse/BrowseChange.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One hit of a search by name.
struct SearchResult {
    std::string path;
    bool isFolder = false;
    std::optional<BrowseChange> lastChange;
    std::int64_t versionCount = 0; // that the backups hold
    bool versionCountIsMinimum = false;
    std::optional<bool> existsOnMac; // absent when not known
    SharedOptional<HiddenReason> hidden;
    SharedOptional<std::string> package;

    std::string name() const;
    ContentKind contentKind() const { return corvane::contentKind(path, isFolder); }

    friend bool operator==(const SearchResult&, const SearchResult&) = default;
};

struct SearchListing {
    std::vector<SearchResult> results; // shown ones first
    bool isTruncated = false;
    std::int64_t moreHidden = 0; // hidden hits that were left out
    bool isPartial = false;      // not every place could be searched

    friend bool operator==(const SearchListing&, const SearchListing&) = default;
};

} // namespace corvane
