#pragma once

#include "Sources/Backups/FileLookup.h"
#include "Sources/Base/PathSets.h"
#include "Sources/Pending/EventTimeMap.h"
#include "Sources/Pending/PendingBoundary.h"
#include "Sources/Pending/PendingEvents.h"
#include "Sources/Pending/PendingInference.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>

namespace corvane {

/// The backup's items by path. An empty value means that the item is absent; a path without an entry is unknown.
using BackupStates = std::unordered_map<std::string, std::optional<FileStat>>;

/// What became of each changed path. Updates are incremental: only paths with new information are examined again.
class PendingItems {
public:
    using Lookup = std::function<FileLookup(const std::string& path)>;

    struct Context {
        const PendingEvents& events;
        JournalStore& journal;
        const Lookup& lookup; // on this computer, now
        const PendingBoundary& boundary;
        const SharedOptional<BrowseBackup>& newest;
        const EventTimeMap& clock;
    };

    const PathMap<PendingItem>& items() const { return items_; }
    /// The journal can't say what changed below some of the paths.
    bool missesSome() const { return !mustScan_.empty(); }
    /// The paths whose state has to be looked up in the backup.
    const std::set<std::string>& open() const { return open_; }

    void markChanged(PathSet paths) { dirty_.merge(std::move(paths)); }
    bool hasChanged() const { return !dirty_.empty(); }
    /// Records the backup's states, and returns how many of `paths` they cover.
    std::int64_t answer(const BackupStates& states, const std::vector<std::string>& paths);

    /// Brings the items up to date. After a failure the next call does it all again.
    void update(const Context& context);

    /// Resets the state for another backup, keeping what doesn't depend on the backup.
    void reset();
    /// Resets everything, because the event IDs now belong to another event store.
    void resetForOtherEvents();

private:
    struct Existence {
        FileLookup found;
        std::uint64_t at = 0; // the path's newest event then
    };

    void dropLookUpsBelowChangedFolders(const PendingEvents& events);
    void noteCreatedAndEmptiedFolders(const PendingEvents& events);
    void update(const std::string& path, const Context& context);
    /// Adds items for what was moved into a folder before the folder itself was moved: only their path in the old
    /// folder has events.
    void followIntoMovedFolders(const Context& context);
    std::optional<RenameHalf> rename(const PathSummary& events, JournalStore& journal);
    const FileLookup& lookUp(const PathSummary& events, const Lookup& lookup);
    void trimMemory(const PendingEvents& events);

    PathMap<PendingItem> items_;
    PathSet dirty_;
    PathSet unknownOlder_; // resolved if an ancestor turns out to be new
    PathSet untimed_;      // they may get a time from new samples
    PathSet mustScan_;
    PathSet created_;            // folders, since the backup
    PathSet moved_;              // moved folders, by old and by new path, and those that left and were made again
    PathSet emptied_;            // folders that have lost an item that the backup holds
    PathSet arrivedFolders_;     // where a folder was moved to
    PathSet passed_;             // where something was moved to that is there no more
    PathSet followed_;           // paths without events of their own
    std::set<std::string> open_; // in the order in which they are asked for
    PathMap<std::optional<FileStat>> inBackup_;
    EventTimeMap::Signature clock_{};

    PathMap<Existence> existence_;
    std::unordered_map<std::uint64_t, std::optional<RenameHalf>> renames_; // by event
};

} // namespace corvane
