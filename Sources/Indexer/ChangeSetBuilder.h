#pragma once

#include "Sources/Backups/BackupPoint.h"
#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Backups/CompareEntry.h"
#include "Sources/Backups/Ports/BackupContents.h"
#include "Sources/Backups/Ports/ExclusionChecker.h"
#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Base/PathSets.h"
#include "Sources/Index/ChangeEntry.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Indexer/EventTimeline.h"
#include "Sources/Indexer/KnownStates.h"
#include "Sources/Journal/SelfExclusion.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

/// Finds out what a backup holds that the one before it did not, from the events between the two, and from what this
/// computer and the backups can still tell. It keeps nothing between two builds.
///
/// Lists of entries are in the order of their paths' bytes; a path occurs once.
struct ChangeSetBuilder {
    std::shared_ptr<FileSystemProbe> fs;
    std::shared_ptr<BackupContents> backupContents; // may be missing
    std::shared_ptr<ExclusionChecker> exclusions;   // may be missing
    std::int64_t rescanBudget = 50'000;             // the most listed items to examine in one build
    SelfExclusion selfExclusion;
    std::int64_t contentsBatchLimit = 100'000; // the most paths to look up in one backup

    struct Result {
        std::vector<ChangeEntry> entries;
        ChangeSetRecord::Rescan rescan = ChangeSetRecord::Rescan::none;
        std::int64_t transient = 0; // came and went between the two backups
        std::int64_t excluded = 0;
        std::int64_t raced = 0;            // changed again while the set was built
        std::vector<ChangeEvent> caughtUp; // events that happened meanwhile

        /// For the set's note; nothing where nothing was left out.
        std::optional<std::string> summary() const;

        friend bool operator==(const Result&, const Result&) = default;
    };

    /// The events that happened since the timeline's head; nothing where some may be missing. It may throw.
    using CatchUpSource = std::function<std::optional<std::vector<ChangeEvent>>()>;

    /// What changed below `scope` between the two backups. The timeline covers the time between them; `known` is what
    /// the sets before this one tell. Throws what `catchUp` or the exclusion checker throws.
    Result build(const std::string& scope, const BackupPoint& older, const BackupPoint& newer,
        const EventTimeline& timeline, const KnownStates& known, bool newerIsNewest,
        const CatchUpSource& catchUp = nullptr) const;

    /// Whether programs give such names to files that only exist while a document is saved.
    static bool isTemporaryName(const std::string& path);

    // MARK: Rules for entries

    /// The entry of that path in a list that is sorted by path; null where it has none.
    static const ChangeEntry* find(std::string_view path, const std::vector<ChangeEntry>& entries);

    /// Whether the entry stands for contents that aren't listed, except for what was moved in: a package, or in sets of
    /// the journal a folder that came or went.
    static bool listsNoContents(const ChangeEntry& entry);
    /// Whether the item was moved here by itself. It stays listed in a new folder, since its old path is listed too.
    static bool isMovedIn(const ChangeEntry& entry);

    /// The old paths of the folders that were moved. An item that was removed from one is listed beside it, since the
    /// folder's entries stand for what it still holds.
    static PathSet movedFolders(const std::vector<ChangeEntry>& entries);

    struct Classification {
        ChangeEntry::Change change;
        bool certain;

        friend bool operator==(const Classification&, const Classification&) = default;
    };
    /// The change between two states, of which either may be unknown; nothing for an item that neither backup has. An
    /// item that was only found by listing its folder counts as a change of contents.
    static std::optional<Classification> classifyChange(std::optional<ItemState> older, std::optional<ItemState> newer,
        ChangeEvent::Kind kinds, bool listedOnly = false);

    /// One set from two consecutive ones.
    static std::vector<ChangeEntry> mergeEntries(
        const std::vector<ChangeEntry>& olderEntries, std::vector<ChangeEntry> newerEntries);

    /// The state of folding a list. Use one object for all pieces of the same list.
    struct CollapseState {
        PathSet packages; // what lies in them is left out
        PathSet folders;  // added or removed as a whole; what lies in them is marked
        PathSet moved;    // see `movedFolders`
    };
    /// The entry as it stands in a folded list; nothing where it is left out. Entries come in order.
    static std::optional<ChangeEntry> collapseFolderEntry(ChangeEntry entry, CollapseState& state);
    static std::vector<ChangeEntry> collapseFolders(std::vector<ChangeEntry> entries, PathSet packages);

    /// Without what lies in packages and in folders that are one entry, except for what was moved in or has left a
    /// moved folder.
    static std::vector<ChangeEntry> dropInsideUnits(std::vector<ChangeEntry> entries);

    /// The entries of the backup service's own comparison of two backups.
    static std::vector<ChangeEntry> entriesFromCompare(const std::vector<CompareEntry>& items, const BackupPoint& older,
        const BackupPoint& newer, BackupContents* contents);
};

} // namespace corvane
