/*
 * Turns risks into rows and puts the most urgent first. `RiskItem::build` pairs a risk with a
 * change, which it fills from the history where the caller has none, and `RiskListing::ranked`
 * sorts the finished items and cuts them to the limit.
 */
#include "Sources/Browse/Risk/RiskListing.h"

#include "Platform/Language/NameOrder.h"
#include "Sources/Browse/FileHistory.h"

#include <algorithm>
#include <utility>

namespace corvane {
namespace {

/// Smaller is more urgent.
std::pair<int, platform::Time> urgency(const CopyRisk& risk, platform::Time now)
{
    const std::optional<platform::Time> date = risk.lossDate();
    if (!date)
        return {1, platform::Time::distantPast()};
    // Pairs compare by group first, then by date. With `now` at 100, dates 90 and 150 give {0, 90}
    // and {2, 150}, and a risk without a date falls between them.
    return {*date <= now ? 0 : 2, *date};
}

} // namespace

RiskItem RiskItem::build(const FileHistory& history, CopyRisk risk, std::optional<BrowseChange> change)
{
    if (!change) {
        change.emplace();
        change->path = history.path;
        change->isFolder = history.isFolder;
        change->certainty = risk.version.endCertainty;
        change->backupID = risk.since.id;
    }
    // Overwrites the kind of a change passed in as well, so a document that is only in the cloud
    // also gets a row of this kind.
    change->kind = BrowseChange::Kind::deleted;
    change->olderBackup = risk.lastCopy;
    return {std::move(*change), std::move(risk)};
}

RiskListing RiskListing::ranked(
    std::vector<RiskItem> items, std::int64_t limit, platform::Time now, bool noBackupList, bool isPartial)
{
    platform::NameOrder().sort(items, [](const RiskItem& item) -> const std::string& { return item.change.path; });
    // Has to be stable, so that items of equal urgency keep the name order from the sort before.
    std::stable_sort(items.begin(), items.end(),
        [now](const RiskItem& a, const RiskItem& b) { return urgency(a.risk, now) < urgency(b.risk, now); });

    RiskListing listing;
    listing.noBackupList = noBackupList;
    listing.isPartial = isPartial;
    const auto count = static_cast<std::int64_t>(items.size());
    // Of 5 items a limit of 3 lists 3 and leaves 2 in `more`; a negative limit lists none.
    const std::int64_t listed = std::clamp<std::int64_t>(limit, 0, count);
    listing.more = count - listed;
    items.erase(items.begin() + listed, items.end());
    listing.items = std::move(items);
    return listing;
}

const RiskItem* RiskListing::item(const std::string& id) const
{
    const auto found = std::find_if(items.begin(), items.end(), [&](const RiskItem& item) { return item.id() == id; });
    return found == items.end() ? nullptr : &*found;
}

} // namespace corvane
