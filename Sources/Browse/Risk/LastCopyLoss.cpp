/*
 * Predicts how and when the copies of a version disappear from the backups. `thinningRules` sets
 * up the rules from the backups of one history, and `lastCopyLossDates` applies them to its
 * versions one by one. It takes the holders from `CopyRisk::holders` and passes them to
 * `lossOfCopies`, the step that `CopyRisk::assess` shares.
 */
#include "Sources/Browse/Risk/LastCopyLoss.h"

#include "Sources/Browse/FileHistory.h"
#include "Sources/Browse/Risk/CopyRisk.h"

namespace corvane {
namespace {

/// The backup in which a version ended, where its changes are known.
const BrowseBackup* endOf(const FileVersion& version)
{
    const BrowseBackup* end = nullptr;
    if (const auto* replaced = version.ended<FileVersion::Replaced>())
        end = &replaced->in;
    else if (const auto* deleted = version.ended<FileVersion::Deleted>())
        end = deleted->in ? &*deleted->in : nullptr;
    else if (const auto* cloud = version.ended<FileVersion::OnlyInCloud>())
        end = &cloud->since;
    // A backup with a span carries the changes of a whole stretch, so it does not tell in which
    // backup the version ended and counts as no end.
    return end && !end->span ? end : nullptr;
}

} // namespace

std::optional<ThinningRules::Loss> lossOfCopies(const std::vector<BrowseBackup>& heldBy, const ThinningRules& rules,
    const std::optional<OldestDeletions>& deletions)
{
    std::vector<std::int64_t> keys;
    for (const BrowseBackup& backup : heldBy)
        keys.push_back(backup.id);
    return rules.loss(keys, deletions);
}

std::optional<ThinningRules> thinningRules(
    const FileHistory& history, platform::Time now, const platform::Calendar& calendar)
{
    if (!history.oldestBackup || history.severalDestinations)
        return std::nullopt;
    std::vector<platform::Time> dates;
    for (const FileHistory::Presence& entry : history.presence) {
        // The ID of a backup serves as its time too, so the keys that `lossOfCopies` passes refer
        // to these same dates.
        if (!entry.backup.isThinned)
            dates.push_back({static_cast<double>(entry.backup.id)});
    }
    return dates.empty() ? std::nullopt : std::optional<ThinningRules>(std::in_place, dates, now, calendar);
}

std::map<std::int64_t, platform::Time> lastCopyLossDates(
    const FileHistory& history, const std::optional<ThinningRules>& rules)
{
    std::map<std::int64_t, platform::Time> dates;
    // Without rules the loop does not run and the map stays empty.
    for (std::size_t index = 0; rules && index < history.versions.size(); ++index) {
        const FileVersion& version = history.versions[index];
        const BrowseBackup* end = endOf(version);
        if (!end || version.isHeld == false)
            continue;
        const std::optional<CopyRisk::Holders> holders = CopyRisk::holders(history, index, *end);
        const auto loss = holders ? lossOfCopies(holders->heldBy, *rules, std::nullopt) : std::nullopt;
        // A loss of another kind has no date from the rules, so its version gets no entry.
        if (loss && loss->kind == ThinningRules::Loss::Kind::byRule)
            dates[version.id()] = loss->at;
    }
    return dates;
}

} // namespace corvane
