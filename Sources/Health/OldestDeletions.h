#pragma once

#include "Sources/Health/BackupSpan.h"

namespace corvane {

/// How fast a destination's oldest backups are being deleted.
struct OldestDeletions {
    double pace = 0;        // seconds of history lost per second, over the last week; above 0
    std::int64_t moves = 0; // the number of observations; at least 2

    /// `moves` are those of all destinations; `oldest` is the oldest backup of the one asked for, which tells its moves
    /// from the others'. Nothing where too few were observed.
    static std::optional<OldestDeletions> measure(
        const std::vector<BackupSpan::Move>& moves, const std::optional<platform::Time>& oldest, platform::Time now);

    friend bool operator==(const OldestDeletions&, const OldestDeletions&) = default;
};

} // namespace corvane
