/*
 * Holds the finished page and finds its entries by id. setSections stores both sections and
 * rebuilds an index of positions, which item and containingItem follow back into the sections; a
 * position names the section, the entry and, for a document inside an entry, the member. The other
 * functions here derive small facts from a query, an entry or a tally.
 */
#include "Sources/Browse/Glance/Glance.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Browse/Glance/GlanceQuery.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace corvane {
namespace {

/// Between backups that lie closer together the time of a change needs no explanation.
constexpr double minimumInterval = 7200;

} // namespace

platform::Time GlanceQuery::since() const
{
    // A negative number of days counts as 0, which gives the present moment, as does a date that
    // the calendar can't work out.
    return calendar.adding(-std::max<std::int64_t>(days, 0), platform::Calendar::Unit::day, now).value_or(now);
}

std::string GlanceItem::name() const { return platform::paths::lastComponent(orderPath()); }

std::optional<GlanceItem::Interval> GlanceItem::interval() const
{
    if (folder || !change.foundByScan || !change.olderBackup)
        return std::nullopt;
    const platform::Time from = change.olderBackup->date;
    // The gap must be longer than the limit: backups exactly two hours apart give no interval, and
    // ones three hours apart do.
    return backup.date - from > minimumInterval ? std::optional(Interval{from, backup.date}) : std::nullopt;
}

GlanceBackupTally::GlanceBackupTally(BrowseBackup of)
    : backup(std::move(of)),
      isKnown(backup.trust != BackupTrust::unknown),
      isPartial(backup.trust == BackupTrust::partial)
{}

std::int64_t GlanceBackupTally::folderCount(bool ofDeleted) const
{
    return std::count_if(
        folders.begin(), folders.end(), [&](const GlanceFolderTally& folder) { return folder.deleted == ofDeleted; });
}

void Glance::setSections(GlanceSection deleted, GlanceSection changed)
{
    deleted_ = std::move(deleted);
    changed_ = std::move(changed);
    // The old positions refer to the replaced sections and would lead to wrong entries or past the
    // end.
    places_.clear();
    // The deleted section goes first, so an id that is in both sections leads to the deleted
    // entry.
    index(deleted_, true);
    index(changed_, false);
}

void Glance::index(const GlanceSection& section, bool isDeleted)
{
    for (std::size_t item = 0; item < section.items.size(); ++item) {
        // The first entry with an id keeps it; later duplicates are not found by id.
        places_.try_emplace(section.items[item].id, Place{isDeleted, item, itself});
        const auto& members = section.items[item].members;
        for (std::size_t member = 0; member < members.size(); ++member)
            places_.try_emplace(members[member].id, Place{isDeleted, item, member});
    }
}

const GlanceItem& Glance::listed(const Place& place) const
{
    // The position is not checked, which holds as long as the sections change only together with
    // the index.
    return (place.isDeleted ? deleted_ : changed_).items[place.item];
}

const GlanceItem* Glance::item(const std::string& id) const
{
    const auto found = places_.find(id);
    if (found == places_.end())
        return nullptr;
    const GlanceItem& top = listed(found->second);
    // The pointer leads into the section's vectors, so it is valid only until the sections are
    // next set.
    return found->second.member == itself ? &top : &top.members[found->second.member];
}

const GlanceItem* Glance::containingItem(const std::string& id) const
{
    const auto found = places_.find(id);
    // A listed entry itself has no container, so it gives null just like an unknown id.
    return found == places_.end() || found->second.member == itself ? nullptr : &listed(found->second);
}

std::vector<const GlanceItem*> Glance::allItems() const
{
    // These pointers too are valid only until the sections are replaced.
    std::vector<const GlanceItem*> all;
    for (const GlanceSection* section : {&deleted_, &changed_}) {
        for (const GlanceItem& item : section->items) {
            all.push_back(&item);
            for (const GlanceItem& member : item.members)
                all.push_back(&member);
        }
    }
    return all;
}

std::vector<BrowseBackup> Glance::backupsOf(BackupTrust trust) const
{
    std::vector<BrowseBackup> found;
    std::copy_if(backups.begin(), backups.end(), std::back_inserter(found),
        [&](const BrowseBackup& backup) { return backup.trust == trust; });
    return found;
}

bool Glance::hasKnownBackup() const
{
    // A partly known backup is enough.
    return std::any_of(backups.begin(), backups.end(),
        [](const BrowseBackup& backup) { return backup.trust != BackupTrust::unknown; });
}

} // namespace corvane
