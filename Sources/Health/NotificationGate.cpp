#include "Sources/Health/NotificationGate.h"

#include <algorithm>

namespace corvane::BackupHealth {

bool NotificationGate::decide(const Report& report)
{
    if (report.verdict == Verdict::unknown)
        return false;
    if (stallNotifiedAfter_ && *stallNotifiedAfter_ != report.latestBackup)
        stallNotifiedAfter_.reset(); // a backup has completed since
    if (report.verdict == Verdict::ok) {
        if (report.latestBackup)
            worstNotified_.reset();
        return false;
    }
    const bool isNewStall = report.stall && !stallNotifiedAfter_;
    const bool isWorseThanBefore = isWorse(report.verdict, worstNotified_);
    // A stall that was announced gives one more notification, when it becomes an alert.
    if (!isNewStall && (!isWorseThanBefore || (report.stall && report.verdict != Verdict::alert)))
        return false;
    if (isNewStall)
        stallNotifiedAfter_.emplace(report.latestBackup);
    if (isWorseThanBefore)
        worstNotified_ = report.verdict;
    return true;
}

} // namespace corvane::BackupHealth
