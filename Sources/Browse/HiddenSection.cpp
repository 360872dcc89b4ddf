/*
 * Keeps the rows loaded so far of a hidden group and leaves the work on the row tree to
 * ChangeArrangement.
 */
#include "Sources/Browse/HiddenSection.h"

#include "Sources/Browse/ChangeArrangement.h"

namespace corvane {

std::vector<BrowseChange> HiddenSection::changes() const { return ChangeArrangement::flatten(rows); }

void HiddenSection::insertLevel(ChangeLevel level, const std::optional<std::string>& folder)
{
    // A folder's level leaves moreChanges and isLoaded alone, since both describe the top level.
    if (folder) {
        rows = ChangeArrangement::insertUnder(level, *folder, std::move(rows));
        return;
    }
    rows = ChangeArrangement::carryLoaded(std::move(level.rows), rows);
    moreChanges = level.moreChanges;
    isLoaded = true;
}

std::optional<bool> HiddenSection::loadedState(const std::string& folder) const
{
    return ChangeArrangement::loadedState(rows, folder);
}

} // namespace corvane
