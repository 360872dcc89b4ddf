#pragma once

#include "Sources/Browse/BrowseBackup.h"
#include "Sources/Browse/Glance/GlanceItem.h"
#include "Sources/Browse/Glance/GlanceTally.h"
#include "Sources/Browse/PendingSummary.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace corvane {

/// At a Glance: the documents that were deleted and changed in the last days, and the backups of these days.
class Glance {
public:
    platform::Time since;
    std::int64_t days = 0;
    bool isExtended = false;                   // further back than usual
    std::vector<BrowseBackup> backups;         // of these days, newest first
    std::optional<BrowseBackup> newestBackup;  // of all
    std::int64_t otherVisible = 0;             // shown changes that the listed entries don't account for
    std::int64_t hidden = 0;                   // changes that the file manager or the user hides
    std::vector<GlanceBackupTally> tallies;    // a bar a backup, oldest first
    std::vector<GlanceBackupTally> dayTallies; // the same with one bar for each day before today

    // Filled in by the caller of the builder.
    std::optional<GlancePending> pending;
    std::optional<BrowseBackup> olderKnownBackup;          // the newest one before these days whose changes are known
    std::set<std::int64_t> fillsInByItself;                // unknown ones whose changes the index adds without a scan
    std::set<std::int64_t> unknownWithSeveralDestinations; // unknown ones that wait because of that

    const GlanceSection& deleted() const { return deleted_; }
    const GlanceSection& changed() const { return changed_; }
    void setSections(GlanceSection deleted, GlanceSection changed);

    /// A listed entry or a document of a listed folder; null where there is none.
    const GlanceItem* item(const std::string& id) const;
    /// The listed folder's entry that holds this document.
    const GlanceItem* containingItem(const std::string& id) const;
    /// Every listed entry, each followed by its documents; deleted ones first.
    std::vector<const GlanceItem*> allItems() const;

    std::vector<BrowseBackup> unknownBackups() const { return backupsOf(BackupTrust::unknown); }
    std::vector<BrowseBackup> partialBackups() const { return backupsOf(BackupTrust::partial); }
    bool hasKnownBackup() const;
    bool isEmpty() const { return deleted_.total == 0 && changed_.total == 0; }

    friend bool operator==(const Glance&, const Glance&) = default;

private:
    static constexpr std::size_t itself = static_cast<std::size_t>(-1);
    /// An entry's position, used instead of a pointer so that the page can be copied.
    struct Place {
        bool isDeleted = false;
        std::size_t item = 0;
        std::size_t member = itself;

        friend bool operator==(const Place&, const Place&) = default;
    };

    std::vector<BrowseBackup> backupsOf(BackupTrust trust) const;
    void index(const GlanceSection& section, bool isDeleted);
    const GlanceItem& listed(const Place& place) const;

    GlanceSection deleted_;
    GlanceSection changed_;
    std::unordered_map<std::string, Place> places_;
};

} // namespace corvane
