#pragma once

#include "Sources/Browse/BrowseBackup.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// How the read of one item from every backup goes, or why it stopped short.
struct FullHistoryState {
    enum class Kind {
        reading,
        waitingForBackup,
        paused,                // at the reader's time limit
        otherDiskNotConnected, // the backups on the other disks were read
        unreadable,
        failed,
        diskNotConnected,
        noFullDiskAccess,
        notComparable, // a package with too many items
    };

    Kind kind = Kind::reading;
    std::int64_t settled = 0;                          // `reading`
    std::int64_t total = 0;                            // `reading`
    std::optional<BrowseBackup> backup = std::nullopt; // `reading`: the one being read
    std::int64_t count = 0;                            // `paused`: backups left; `unreadable`: backups not read
    std::string text = {};                             // `otherDiskNotConnected`: its name; `failed`: the reason
    bool isNetwork = false;                            // `otherDiskNotConnected`

    bool isRunning() const { return kind == Kind::reading || kind == Kind::waitingForBackup; }

    friend bool operator==(const FullHistoryState&, const FullHistoryState&) = default;
};

} // namespace corvane
