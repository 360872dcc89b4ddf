#pragma once

#include "Platform/Events/EventHistory.h"
#include "Platform/Machine/TreeCopy.h"

#include <cstdint>
#include <map>
#include <string>

namespace platform::timemachine {

/// Finds the event position of one copy of the live data volume, and makes copy and history agree at that position.
///
/// The engine takes a backup for the state of the files at one event ID, as if the snapshot were atomic. A copy takes
/// minutes, and the kernel doesn't report every change, so three steps restore that picture:
///
/// 1. Differences from the previous backup that have no event are added to the history (see SilentChanges.h).
/// 2. Paths that had events during the copy are copied again, until a pass is quiet or the passes are used up. The
///    position is taken after the last pass.
/// 3. Whatever still differs from the copy then has its event before the position, and gets a second one after it.
///
/// If the event service fails at any point, the position is unknown.
class EventAgreement {
public:
    /// `start`: a position from before the copy begins.
    EventAgreement(events::Position start, const Exclusions& exclusions);

    /// Steps 1 and 2, for `TreeCopy::changedMeanwhile`.
    ChangedPaths changedMeanwhile(const CopyRecord& copied);

    /// Step 3, for the finished copy at `root`. Keeps `copied` for step 1 of the next backup and returns the position.
    events::Position finish(const std::string& root, CopyRecord& copied);

private:
    bool isKnown() const { return !position_.storeUUID.empty(); }
    void recordSilentChanges(const CopyRecord& copied);
    /// Moves the position to the present, and returns the flags of the events on the way by path.
    std::map<std::string, std::uint32_t> advance();

    events::Position position_;
    const Exclusions& exclusions_;
    int passes_ = 0;
    std::map<std::string, std::uint32_t> notCopiedAgain_; // event flags by path
};

} // namespace platform::timemachine
