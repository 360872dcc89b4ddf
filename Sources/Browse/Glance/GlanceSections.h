#pragma once

#include "Sources/Browse/Glance/GlanceFolders.h"
#include "Sources/Browse/Glance/GlanceItem.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// A document that At a Glance may list. It points into what the page is built from: there may be hundreds of thousands
/// of them, and a few get listed.
struct GlanceDocument {
    const BrowseChange* change = nullptr; // the newest one
    const BrowseBackup* backup = nullptr; // that holds it
    std::int64_t backupCount = 0;
    std::int64_t changeCount = 0;
    std::optional<bool> existsOnMac;
    std::optional<std::string_view> movedTo;
};

/// How the documents of one section are gathered under folders.
struct GlanceGrouping {
    std::string prefix;  // of the entries' identities
    std::size_t minimum; // the fewest documents that a folder groups

    static GlanceGrouping deleted() { return {"deleted|", 3}; }
    static GlanceGrouping changed() { return {"changed|", 8}; }
};

/// The entries of a section, newest backup first, then in the order of their paths; the first `limit` of them.
GlanceSection glanceSection(const std::vector<GlanceDocument>& documents, const GlanceGrouping& grouping,
    std::int64_t limit, GlanceFolders& folders);

} // namespace corvane
