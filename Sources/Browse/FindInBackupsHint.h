#pragma once

#include "Sources/Browse/BrowseBackup.h"

#include <cstddef>
#include <optional>
#include <vector>

namespace corvane {

/// How far a search by name may have missed files, since the index does not know every backup.
struct FindInBackupsHint {
    enum class Emphasis { prominent, quiet };

    Emphasis emphasis = Emphasis::prominent;
    bool indexIsPartial = false;
    std::optional<platform::Time> indexStart;   // the oldest indexed backup
    std::optional<platform::Time> backupsStart; // the oldest listed backup
    std::optional<platform::Time> missingSince; // the first run of backups that are not indexed
    std::optional<platform::Time> missingUntil;
    bool missingAfterGap = false;    // others are missing after that run
    bool onlyRecentMissing = false;  // all that are missing are recent
    bool indexReachesOldest = false; // it begins no later than with the second-oldest listed backup
    bool recentAddedByItself = false;
    bool olderPartly = false;               // some indexed backup before the missing ones is known in part
    std::vector<BrowseBackup> innerBackups; // missing ones inside a stretch known only as a whole, oldest first

    struct Facts {
        std::optional<std::vector<BrowseBackup>> backups; // the source's; absent when they could not be read
        std::vector<platform::Time> listed;               // Time Machine's
        std::size_t results = 0;                          // of the search
        platform::Time now;
        bool fillsInByItself = false;    // older backups are scanned automatically
        double recentWindow = 3 * 86400; // seconds
    };
    static FindInBackupsHint make(const Facts& facts);

    friend bool operator==(const FindInBackupsHint&, const FindInBackupsHint&) = default;
};

} // namespace corvane
