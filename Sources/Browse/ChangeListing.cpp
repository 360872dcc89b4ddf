/*
 * Sums what each group counts for itself, so a listing without groups gives 0 and `ChangeGroup`
 * decides how packages weigh.
 */
#include "Sources/Browse/ChangeListing.h"

namespace corvane {

std::int64_t ChangeListing::shownCount() const
{
    std::int64_t count = 0;
    for (const ChangeGroup& group : groups)
        count += group.shownCount();
    return count;
}

std::int64_t ChangeListing::entryCount() const
{
    std::int64_t count = 0;
    for (const ChangeGroup& group : groups)
        count += group.entryCount();
    return count;
}

} // namespace corvane
