/*
 * Adds up how long a running backup's status stays the same, and reports a stall once that time
 * reaches the limit for its phase. A status that isn't running clears everything but the
 * thresholds.
 */
#include "Sources/Health/BackupProgressTracker.h"

#include <algorithm>

namespace corvane {

using platform::Time;

void BackupProgressTracker::observe(const TMStatus& status, Time readAt)
{
    if (!status.running) {
        *this = BackupProgressTracker(thresholds_);
        return;
    }
    Fingerprint seen{status.backupPhase, status.destinationID, status.percent, status.bytes, status.files};
    const Time lastSeen = current_ ? std::max(lastSeen_, readAt) : readAt;
    if (current_ == seen) {
        // With a `maxGap` of 600, equal statuses at 0, 300, 1500 and 1800 seconds add up to 600:
        // the gap of 1200 is left out.
        const double gap = readAt - lastSeen_;
        if (gap > 0 && gap <= thresholds_.maxGap)
            unchangedFor_ += gap;
    } else {
        current_ = std::move(seen);
        changedAt_ = readAt;
        unchangedFor_ = 0;
    }
    lastSeen_ = lastSeen;
}

std::optional<BackupStall> BackupProgressTracker::stall(Time now) const
{
    if (!current_ || now - lastSeen_ > thresholds_.maxGap)
        return std::nullopt;
    const double limit = current_->phase == "Copying" ? thresholds_.copying : thresholds_.otherPhases;
    if (unchangedFor_ < limit)
        return std::nullopt;
    return BackupStall{changedAt_, current_->phase, current_->destinationID, unchangedFor_};
}

} // namespace corvane
