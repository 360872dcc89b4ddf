#pragma once

#include "Sources/Browse/PresenceStates.h"

#include <cstddef>
#include <vector>

namespace corvane::PresenceTimeline {

/// The item's assumed state in one backup, after a read of the backup has overridden the index.
struct Piece {
    enum class Kind { unknown, absent, onlyInCloud, present };

    Kind kind = Kind::unknown;
    Certainty certainty = Certainty::certain; // of an absence
    std::optional<std::size_t> draft;         // `present` alone: the index's version
    const BackupObservation* read = nullptr;  // the read that this state comes from

    bool isPresent() const { return kind == Kind::present; }
    bool isUnknown() const { return kind == Kind::unknown; }
    bool isAbsent() const { return kind == Kind::absent; }
    bool isOnlyInCloud() const { return kind == Kind::onlyInCloud; }
};

struct Pieces {
    std::vector<Piece> pieces;
    std::vector<bool> disagrees;          // a read and the index contradict each other there
    std::vector<std::size_t> absentReads; // nothing was found where the index has the item: perhaps a contradiction
};

/// The pieces point into `facts`.
Pieces piecesFromReads(const std::vector<Facts>& facts, const States& states);

} // namespace corvane::PresenceTimeline
