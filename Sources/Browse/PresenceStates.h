#pragma once

#include "Sources/Browse/PresenceTimeline.h"

#include <cstddef>
#include <vector>

namespace corvane::PresenceTimeline {

/// A version as the index alone sees it.
struct Draft {
    std::size_t first = 0; // the backup in which it begins
    FileVersion::Origin origin = FileVersion::Origin::existedBefore;
    BackupTrust trust = BackupTrust::unknown;
    Certainty certainty = Certainty::certain;
    std::optional<std::string> movedFrom;
};

/// What the index says of one backup.
struct State {
    enum class Kind { unknown, absent, present };

    Kind kind = Kind::unknown;
    std::size_t draft = 0; // `present` alone: which version it holds

    static State absent() { return {Kind::absent, 0}; }
    static State present(std::size_t draft) { return {Kind::present, draft}; }
    bool isPresent() const { return kind == Kind::present; }
    bool isAbsent() const { return kind == Kind::absent; }
    bool isUnknown() const { return kind == Kind::unknown; }
};

/// Backups are identified by their indexes in the facts.
struct States {
    std::vector<State> states;
    std::vector<Certainty> certainties; // of an absence, or of the draft that begins there
    std::vector<Draft> drafts;
};

/// A later backup's changes also tell what was in earlier ones.
States statesFromIndex(const std::vector<Facts>& facts);

/// The backup from which the change set starts. A key that is not older than the set's own backup means a damaged row.
std::optional<std::int64_t> olderKey(const Facts& facts);

} // namespace corvane::PresenceTimeline
