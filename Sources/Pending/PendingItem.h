#pragma once

#include "Sources/Browse/BrowseChange.h"

#include <cstdint>
#include <optional>
#include <string>

namespace corvane {

/// One side of a rename, as seen from a path.
struct RenameHalf {
    bool isSource = false; // the path is the old one
    std::string partner;   // the other path

    friend bool operator==(const RenameHalf&, const RenameHalf&) = default;
};

/// What became of one path since the newest backup.
struct PendingItem {
    BrowseChange change;
    bool olderUnknown = false;                // the item's state in the backup is not known yet
    bool arrived = false;                     // by a rename
    std::optional<std::uint64_t> renameInode; // of the path's first rename
    std::optional<std::uint64_t> renameID;
    bool isPlaceholder = false; // it arrived as a cloud placeholder: not listed, but it explains where the item went

    friend bool operator==(const PendingItem&, const PendingItem&) = default;
};

} // namespace corvane
