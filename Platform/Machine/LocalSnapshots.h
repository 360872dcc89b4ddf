#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Machine/TreeCopy.h"

#include <functional>
#include <optional>
#include <string>

namespace platform::timemachine {

/// A copy of the data volume as it was at one moment, kept on the machine itself.
struct LocalSnapshot {
    std::string name; // "com.apple.TimeMachine.2024-03-05-141502.local"
    Time date;
    std::string tree;
    CopyProgress progress;
};

/// Makes a snapshot dated `date`, or the next second that has none. Throws `SystemError`: ENOSPC where it would leave
/// the user's disk too little room. `onProgress` may end it by an exception.
LocalSnapshot makeLocalSnapshot(Time date, const std::function<void(const CopyProgress&)>& onProgress = nullptr);

/// Deletes the snapshot of that date; false where there is none.
bool deleteLocalSnapshot(Time date);

/// Deletes snapshots older than a day at `now`, all but those that a destination's newest backup was made from.
void thinLocalSnapshots(Time now);

} // namespace platform::timemachine
