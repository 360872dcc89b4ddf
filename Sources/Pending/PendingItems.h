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

/// What a backup holds at some paths; an empty value is nothing. Paths of which it could not be told are left out.
using BackupStates = std::unordered_map<std::string, std::optional<FileStat>>;

/// What became of each changed path. Only paths are looked at again of which something new is known.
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
    /// Paths for which a look into the backup would tell more.
    const std::set<std::string>& open() const { return open_; }

    void markChanged(PathSet paths) { dirty_.merge(std::move(paths)); }
    bool hasChanged() const { return !dirty_.empty(); }
    /// How many of `paths` were answered.
    std::int64_t answer(const BackupStates& states, const std::vector<std::string>& paths);

    /// Brings the items up to date. After a failure the next call does it all again.
    void update(const Context& context);

    /// Forgets all but what still holds for another backup.
    void reset();
    /// Forgets that too: event IDs have another meaning now.
    void resetForOtherEvents();

private:
    struct Existence {
        FileLookup found;
        std::uint64_t at = 0; // the path's newest event then
    };

    void dropLookUpsBelowChangedFolders(const PendingEvents& events);
    void noteCreatedFolders(const PendingEvents& events);
    void update(const std::string& path, const Context& context);
    std::optional<RenameHalf> rename(const PathSummary& events, JournalStore& journal);
    const FileLookup& lookUp(const PathSummary& events, const Lookup& lookup);
    void trimMemory(const PendingEvents& events);

    PathMap<PendingItem> items_;
    PathSet dirty_;
    PathSet unknownOlder_; // they may be told once a folder around them turns out to be new
    PathSet untimed_;      // they may get a time from new samples
    PathSet mustScan_;
    PathSet created_;            // folders, since the backup
    PathSet moved_;              // the same, by either name
    std::set<std::string> open_; // in the order in which they are asked for
    PathMap<std::optional<FileStat>> inBackup_;
    EventTimeMap::Signature clock_{};

    PathMap<Existence> existence_;
    std::unordered_map<std::uint64_t, std::optional<RenameHalf>> renames_; // by event
};

} // namespace corvane
