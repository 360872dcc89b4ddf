/*
 * Answers questions about a slot that need a look at each of its tallies.
 */
#include "CorvaneAppModel/GlanceStripSlot.h"

#include <algorithm>

namespace corvane {

std::int64_t GlanceStripSlot::backupCount() const
{
    std::int64_t count = 0;
    for (const GlanceBackupTally& each : tallies)
        count += each.backups;
    return count;
}

bool GlanceStripSlot::fillsInByItself(const std::set<std::int64_t>& scannedUnasked) const
{
    return !isKnown() && std::ranges::all_of(tallies, [&](const GlanceBackupTally& each) {
        // A tally of several backups offers just one ID to look up, so it can't show that all are
        // scanned.
        return each.backups == 1 && scannedUnasked.contains(each.id());
    });
}

} // namespace corvane
