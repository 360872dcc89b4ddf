/*
 * Fallbacks built on the virtual `changes`, `backups` and `homeDirectory`, so a source that
 * supplies those gets the lookup of older changes and the classifier without overriding either.
 */
#include "Sources/Browse/ChangeBrowsing.h"

#include "Sources/Backups/Disks/LiveFileSystem.h"
#include "Sources/Browse/Risk/RiskListing.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"

#include <algorithm>
#include <functional>

namespace corvane {

RiskListing ChangeBrowsing::lastCopyAtRisk(const RiskQuery&) { return {}; }

std::optional<OlderChangesTarget> ChangeBrowsing::olderChanges(platform::Time before, const FolderOverrides& overrides)
{
    ChangeQuery everything;
    everything.overrides = overrides;
    const ChangeListing listing = changes(everything);
    std::vector<std::int64_t> keys;
    for (const BrowseBackup& backup : backups(std::nullopt))
        keys.push_back(backup.id);
    // `backups` comes in any order; falling IDs stand in for newest first when the position is
    // taken below.
    std::sort(keys.begin(), keys.end(), std::greater<>());

    OlderChangesTarget target;
    for (const ChangeGroup& group : listing.groups) {
        const auto* backup = std::get_if<BrowseBackup>(&group.header);
        if (!backup)
            continue;
        // Hidden changes alone are enough to stop here.
        if (backup->date < before && (group.shownCount() > 0 || !group.hidden.isEmpty())) {
            const auto place = std::find(keys.begin(), keys.end(), backup->id);
            target.backup = *backup;
            // The position plus one, since the target itself must be included: with IDs 9, 7, 4
            // and a match on 7, that is 1 + 1 = 2. An ID that isn't found gives the number of
            // keys.
            target.backupsThrough = place - keys.begin() + (place != keys.end());
            return target;
        }
        target.shownBefore += group.shownCount();
    }
    return std::nullopt;
}

ChangeClassifier ChangeBrowsing::classifier(const FolderOverrides& overrides)
{
    const std::string home = homeDirectory();
    return {home, overrides, std::make_shared<FinderVisibility>(home, std::make_shared<LiveFileSystem>())};
}

} // namespace corvane
