/*
 * Decides in one pass which dates to drop, each by those that stayed before it, so the ascending
 * order matters.
 */
#include "Platform/Machine/Thinning.h"

#include "Platform/Machine/BackupName.h"

#include <optional>

namespace platform::timemachine {
namespace {

using platform::durations::day;
using platform::durations::week;

} // namespace

std::vector<Time> thinnedBackups(const std::vector<Time>& backups, Time now)
{
    std::vector<Time> thinned;
    std::optional<int> lastDay;
    std::optional<Time> lastOfWeeks;
    for (const Time backup : backups) {
        const bool isFirstOfDay = lastDay != dayOf(backup);
        const bool beginsWeek = !lastOfWeeks || backup - *lastOfWeeks >= week;
        const bool isEnd = backup == backups.front() || backup == backups.back();
        const bool stays = isEnd || now - backup <= day || (monthAfter(backup) <= now ? beginsWeek : isFirstOfDay);
        if (!stays) {
            thinned.push_back(backup);
            continue;
        }
        lastDay = dayOf(backup);
        // Weeks run from the last backup that began one. Of old backups on days 0, 5, 8 and 14,
        // with newer ones after them, 0 and 8 stay; 14 is only six days after 8.
        if (beginsWeek)
            lastOfWeeks = backup;
    }
    return thinned;
}

} // namespace platform::timemachine
