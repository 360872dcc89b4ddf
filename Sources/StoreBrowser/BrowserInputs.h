#pragma once

#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Pending/PendingTracker.h"
#include "Sources/StoreBrowser/BrowseDestinations.h"
#include "Sources/StoreBrowser/BrowseProviders.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace corvane {

class ChangeIndexStore;
class JournalStore;

/// The backups that Time Machine lists, from one reading of its preferences.
struct BrowseBackupList {
    std::vector<platform::Time> dates;
    BrowseDestinations destinations;
    std::vector<platform::Time> foreignDates; // other computers' backups, which the user may have looked into

    std::set<std::int64_t> keys() const
    {
        std::set<std::int64_t> keys;
        for (const platform::Time date : dates)
            keys.insert(epochKey(date));
        return keys;
    }
};

/// What an `IndexBrowser` answers from. No callback may be empty.
struct BrowserInputs {
    std::shared_ptr<ChangeIndexStore> store;
    std::function<std::shared_ptr<JournalStore>()> journal; // null where it can't be opened; asked at each use
    std::shared_ptr<FileSystemProbe> fileSystem;
    std::string homeDirectory;
    std::function<BrowseBackupList()> backupList; // asked once a request
    BackupPointProvider mountedBackup;
    PlaceholderProvider placeholders;
    BackfillProvider backfill;
    platform::Clock clock;

    std::size_t maxPendingPaths = PendingTracker::defaultPathLimit;
    bool waitsForFacts = false; // a request calls `boundaryStates` itself, instead of leaving it to a queue
    // The queue may call these two after the browser is gone.
    BoundaryStatesProvider boundaryStates;
    std::function<void()> factsAnswered;
};

} // namespace corvane
