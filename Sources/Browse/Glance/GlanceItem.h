#pragma once

#include "Sources/Browse/BrowseChange.h"

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

/// One entry of At a Glance: a document, or a folder that stands for several documents.
struct GlanceItem {
    struct Interval {
        platform::Time from;
        platform::Time until;

        friend bool operator==(const Interval&, const Interval&) = default;
    };

    std::string id;                     // "changed|/Users/a/Notes.txt", "deleted|folder:/Users/a/Photos"
    BrowseChange change;                // the newest one; a folder's is that of its first member
    BrowseBackup backup;                // that holds this change
    std::int64_t backupCount = 0;       // how many backups added or modified the document
    std::int64_t changeCount = 0;       // how many changes the entry stands for
    std::optional<std::string> folder;  // only for a folder's entry
    std::vector<GlanceItem> members;    // the folder's documents
    std::optional<bool> existsOnMac;    // deleted documents only: false, or absent if unknown
    std::optional<std::string> movedTo; // deleted documents alone: the hidden place, such as the Trash

    /// The folder's name, or the document's.
    std::string name() const;
    /// Between which two backups a change happened that was found by comparing them, where they lie far apart.
    std::optional<Interval> interval() const;
    /// The secondary sort key, after the backup.
    const std::string& orderPath() const { return folder ? *folder : change.path; }

    friend bool operator==(const GlanceItem&, const GlanceItem&) = default;
};

/// A list of entries, cut at a limit.
struct GlanceSection {
    std::vector<GlanceItem> items;
    std::int64_t total = 0; // top-level entries before the cut

    bool hasMore() const { return std::cmp_less(items.size(), total); }

    friend bool operator==(const GlanceSection&, const GlanceSection&) = default;
};

} // namespace corvane
