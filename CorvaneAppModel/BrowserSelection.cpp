/*
 * Interprets row ids and finds the selection's new place when a listing, the glance or the risk
 * list is replaced. The `keptAfter` functions try the same row first, then a row that stands for
 * it, and end with a first entry. Other functions carry loaded levels into a new listing, decode
 * level keys and work out which backups the groups cover. Nothing is stored between calls;
 * pointers in the results lead into the arguments, which must outlive them.
 */
#include "CorvaneAppModel/BrowserSelection.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/ChangeArrangement.h"

#include <algorithm>
#include <iterator>

namespace corvane::BrowserSelection {
namespace {

// Change ids are this prefix followed by the path. Backup 12 gives `12:`, and a header without a
// backup gives `pending:`. `idAfterBackup` and `unloadedHolder` take ids apart on this basis.
std::string changeIDPrefix(const ChangeGroup::Header& header)
{
    const BrowseBackup* backup = newestBackup(header);
    return (backup ? std::to_string(backup->id) : "pending") + ":";
}

std::optional<BackupRange> backupRange(const ChangeGroup& group)
{
    // The two ends may come in either order, but `BackupRange::contains` needs the smaller id
    // first: 9 and 4 become 4 to 9.
    if (const auto* run = std::get_if<UnindexedBackups>(&group.header))
        return BackupRange{std::min(run->oldest.id, run->newest.id), std::max(run->oldest.id, run->newest.id)};
    const BrowseBackup* backup = newestBackup(group.header);
    return backup ? std::optional(BackupRange{backup->id, backup->id}) : std::nullopt;
}

/// The row that shows this id now, or nothing where the listing does not hold it.
Selection rowShowing(const std::string& id, const ChangeListing& listing, const ChangeRows::OpenRows& open)
{
    for (const ChangeGroup& group : listing.groups) {
        // Tried first because it also answers for a row inside a closed folder, with the closed
        // row in its place. The tests after it serve ids that have no place among the changes and
        // folders: a package's own change, then links and notes.
        if (const auto row = ChangeRows::visibleRow(id, group, open))
            return row;
        if (ChangeRows::findChange(id, group))
            return id;
        // The cheap prefix test spares laying out the rows of groups to which the link can't
        // belong.
        const bool mayBeLink = id.starts_with(group.id() + "|");
        if (mayBeLink && std::ranges::count(ChangeRows::rows(group, open), id, &ChangeRows::Row::id) > 0)
            return id;
    }
    return std::nullopt;
}

/// The id that a change which was not backed up yet has in the newest backup, if that lists its path.
Selection idAfterBackup(const std::string& id, const ChangeListing& listing)
{
    const std::string pending = changeIDPrefix(NotBackedUpYet{});
    const auto newest = std::ranges::find_if(
        listing.groups, [](const ChangeGroup& group) { return std::holds_alternative<BrowseBackup>(group.header); });
    if (!id.starts_with(pending) || newest == listing.groups.end())
        return std::nullopt;
    // With backup 12 as the newest, `pending:/a/b` becomes `12:/a/b`. The first group with a
    // backup header is taken as the newest, so the listing must have its newest backup on top.
    const std::string candidate = changeIDPrefix(newest->header) + id.substr(pending.size());
    return ChangeRows::findChange(candidate, *newest) ? Selection(candidate) : std::nullopt;
}

/// The package row or Hidden row of its group, under which a row that is not loaded would be found.
Selection unloadedHolder(const std::string& id, const ChangeListing& listing)
{
    for (const ChangeGroup& group : listing.groups) {
        // Ids of folders in the Hidden section carry the group's id and this prefix, so they can
        // be assigned without knowing any path.
        if (id.starts_with(group.id() + "|" + ChangeArrangement::hiddenPrefix) && !group.hidden.isEmpty())
            return ChangeRows::hiddenRowID(group);
        const std::string prefix = changeIDPrefix(group.header);
        if (!id.starts_with(prefix))
            continue;
        for (const FolderRow& package : group.packages()) {
            // What follows the prefix is the change's path. A package that contains it is the
            // better answer; the Hidden row below is a fallback for a change that no package
            // holds.
            if (JournalPath::isDescendant(std::string_view(id).substr(prefix.size()), package.path))
                return ChangeRows::folderRowID(group, package);
        }
        if (!group.hidden.isEmpty())
            return ChangeRows::hiddenRowID(group);
    }
    return std::nullopt;
}

} // namespace

// Only the answer that belongs to the section is searched, so an id left over from another section
// gives nothing unless it occurs here too. The header is left out for an item that exists only in
// the cloud, as there is no backup to name.
std::optional<Selected> resolve(const Selection& selection, const BrowserSection& section, const Glance* glance,
    const RiskListing* risk, const ChangeListing* listing)
{
    if (!selection)
        return std::nullopt;
    if (section.isRisk()) {
        if (const RiskItem* item = risk ? risk->item(*selection) : nullptr)
            return item->risk.isOnlyInCloud() ? Selected{item->change} : Selected{item->change, item->risk.since};
    } else if (section.isGlance()) {
        if (const GlanceItem* item = glance ? glance->item(*selection) : nullptr; item && !item->folder)
            return Selected{item->change, item->backup};
    } else if (listing) {
        for (const ChangeGroup& group : listing->groups) {
            if (const BrowseChange* change = ChangeRows::findChange(*selection, group))
                return Selected{*change, group.header};
        }
    }
    return std::nullopt;
}

std::string innerID(const ChangeGroup& group) { return "inner:" + group.id(); }

const ChangeGroup* innerGroup(const Selection& selection, const std::vector<ChangeGroup>& groups)
{
    for (const ChangeGroup& group : groups) {
        const BrowseBackup* backup = newestBackup(group.header);
        if (backup && backup->listedWith && selection == innerID(group))
            return &group;
    }
    return nullptr;
}

// The order matters. A row that still exists wins over the same path in a new backup, and both win
// over a closed row that may merely contain it. Only when all three fail does the selection jump
// to the first change in an open level, or to nothing in an empty listing.
Selection keptAfterListing(const ChangeListing& listing, const Selection& selection, const ChangeRows::OpenRows& open)
{
    if (innerGroup(selection, listing.groups) || (selection == ChangeRows::olderBackupsID && listing.olderBackups > 0))
        return selection;
    if (selection) {
        if (const Selection row = rowShowing(*selection, listing, open))
            return row;
        if (const Selection backedUp = idAfterBackup(*selection, listing))
            return rowShowing(*backedUp, listing, open);
        if (const Selection holder = unloadedHolder(*selection, listing))
            return holder;
    }
    const BrowseChange* first = ChangeRows::firstChange(listing.groups, open);
    return first ? Selection(first->id()) : std::nullopt;
}

// The link itself can't show where the new rows went, so the row above it serves as the anchor.
// With a, b, link before and a, b, c, d, link after, the anchor is b and the result is c. If
// nothing was added, the row after b is the link again.
Selection rowInPlaceOfLink(const Selection& selection, const ChangeListing& old, const ChangeListing& listing,
    const ChangeRows::OpenRows& open)
{
    using ChangeRows::Row;
    const auto selectableRows = [&](const ChangeListing& of) {
        std::vector<Row> all;
        for (const ChangeGroup& group : of.groups) {
            std::vector<Row> rows = ChangeRows::rows(group, open);
            // Notes come and go with loading, so one of them would be no reliable anchor and no
            // useful selection.
            std::erase_if(rows, [](const Row& row) { return row.kind == Row::Kind::note; });
            std::ranges::move(rows, std::back_inserter(all));
        }
        if (of.olderBackups > 0)
            all.push_back({.id = ChangeRows::olderBackupsID, .kind = Row::Kind::more});
        return all;
    };
    if (!selection || !(selection->ends_with("|more") || selection == ChangeRows::olderBackupsID))
        return std::nullopt;
    const std::vector<Row> before = selectableRows(old);
    const auto link = std::ranges::find_if(
        before, [&](const Row& row) { return row.id == selection && row.kind == Row::Kind::more; });
    // A link in first place has no row above it, and `std::prev` would step out of the vector.
    if (link == before.end() || link == before.begin())
        return std::nullopt;
    const std::vector<Row> after = selectableRows(listing);
    const auto above = std::ranges::find(after, std::prev(link)->id, &Row::id);
    if (above == after.end())
        return std::nullopt;
    // Deeper rows were brought by the row above.
    const auto next =
        std::find_if(std::next(above), after.end(), [&](const Row& row) { return row.depth <= link->depth; });
    return next == after.end() ? above->id : next->id;
}

Selection keptAfterGlance(const Glance& glance, const Selection& selection, const ChangeRows::OpenRows& open)
{
    if (selection && glance.item(*selection)) {
        const GlanceItem* folder = glance.containingItem(*selection);
        if (!folder)
            return selection;
        // A member keeps the selection only if its folder is open and lists it: with a limit of
        // 100, index 99 stays and index 100 moves to the folder's row.
        const auto place = std::ranges::find(folder->members, *selection, &GlanceItem::id) - folder->members.begin();
        return open.contains(folder->id) && static_cast<std::size_t>(place) < glanceMemberLimit ? *selection
                                                                                                : folder->id;
    }
    // Deleted items take precedence; changed ones supply the first row only if nothing was
    // deleted.
    const auto& items = glance.deleted().items.empty() ? glance.changed().items : glance.deleted().items;
    return items.empty() ? std::nullopt : Selection(items.front().id);
}

Selection keptAfterRisk(const RiskListing& risk, const Selection& selection)
{
    if (selection && risk.item(*selection))
        return selection;
    return risk.items.empty() ? std::nullopt : Selection(risk.items.front().id());
}

// A group with rows is revealed by its first row, which also becomes the selection. A group
// without rows has nothing to select, so the last row of the group before it is the scroll target.
// If that has no rows either, the result is an empty `Reveal`, which differs from nothing: the
// backup is covered, but there is no row to scroll to.
std::optional<Reveal> reveal(std::int64_t backup, const ChangeListing& listing, const ChangeRows::OpenRows& open)
{
    const auto group = std::ranges::find_if(listing.groups, [&](const ChangeGroup& each) {
        const auto range = backupRange(each);
        return range && range->contains(backup);
    });
    if (group == listing.groups.end())
        return std::nullopt;
    if (const auto rows = ChangeRows::rows(*group, open); !rows.empty())
        return Reveal{ChangeRows::ScrollTarget{rows.front().id, true}, rows.front().id};
    if (group != listing.groups.begin()) {
        if (const auto above = ChangeRows::rows(*std::prev(group), open); !above.empty())
            return Reveal{ChangeRows::ScrollTarget{above.back().id, false}, std::nullopt};
    }
    return Reveal{};
}

Selection collapsedAncestor(const Selection& selection, const ChangeListing& listing, const ChangeRows::OpenRows& open)
{
    if (!selection)
        return std::nullopt;
    for (const ChangeGroup& group : listing.groups) {
        // `visibleRow` gives back the id itself when no folder around it is closed; the selection
        // can then stay.
        if (const Selection row = ChangeRows::visibleRow(*selection, group, open))
            return row == selection ? std::nullopt : row;
    }
    return std::nullopt;
}

ChangeListing carryLoadedLevels(ChangeListing listing, const ChangeListing& old, bool isRefresh)
{
    for (ChangeGroup& group : listing.groups) {
        const auto former = std::ranges::find(old.groups, group.id(), &ChangeGroup::id);
        const bool keepsAll = isRefresh && std::holds_alternative<NotBackedUpYet>(group.header);
        // Outside a refresh of the pending group, differing changes mean that the loaded contents
        // may be out of date, so the group stays as it arrived.
        if (former == old.groups.end() || (!keepsAll && former->changes() != group.changes()))
            continue;
        const auto carry = [&](auto& level, const auto& loaded) {
            // `std::exchange` puts the loaded level in place and returns the new one, whose counts
            // are then put back. If 3 changes were loaded and the new count is 5, the 3 rows stay
            // visible under the count 5.
            if (loaded.isLoaded && (keepsAll || loaded.counts == level.counts))
                level.counts = std::exchange(level, loaded).counts;
        };
        if (!group.hidden.isEmpty())
            carry(group.hidden, former->hidden);
        if (std::ranges::none_of(former->packages(), &FolderRow::isLoaded))
            continue;
        // The packages are edited in a copy and handed back through `setPackages`, as the group
        // gives them out read-only.
        std::vector<FolderRow> packages = group.packages();
        for (FolderRow& package : packages) {
            const auto loaded = std::ranges::find(former->packages(), package.id, &FolderRow::id);
            if (loaded != former->packages().end())
                carry(package, *loaded);
        }
        group.setPackages(std::move(packages));
    }
    return listing;
}

std::optional<Level> level(const std::string& key, const std::vector<ChangeGroup>& groups)
{
    using namespace ChangeArrangement;
    for (const ChangeGroup& group : groups) {
        // The whole key is compared first, since the top of the Hidden section has no folder. For
        // the other keys, whatever follows the matching prefix is the folder.
        if (key == ChangeRows::hiddenRowID(group))
            return Level{&group, std::nullopt, true};
        for (const std::string_view kind : {hiddenPrefix, packagePrefix, shownPrefix}) {
            const std::string prefix = group.id() + "|" + std::string(kind);
            if (key.starts_with(prefix))
                return Level{&group, key.substr(prefix.size()), kind == hiddenPrefix};
        }
    }
    return std::nullopt;
}

std::vector<BackupRange> coverage(const std::vector<ChangeGroup>& groups)
{
    std::vector<BackupRange> ranges;
    for (const ChangeGroup& group : groups) {
        if (const auto range = backupRange(group))
            ranges.push_back(*range);
    }
    return ranges;
}

std::optional<OlderChangesKey> OlderChangesKey::of(const Glance& glance, const FolderOverrides& overrides)
{
    if (!glance.olderKnownBackup)
        return std::nullopt;
    return OlderChangesKey{glance.olderKnownBackup->id, glance.since, glance.backups, overrides};
}

std::optional<OlderChanges> olderChanges(
    const std::optional<OlderChangesTarget>& target, std::int64_t listLimit, std::int64_t backupLimit)
{
    // Integer division: a limit of 500 allows up to 249 changes above the target.
    if (!target || target->shownBefore >= listLimit / 2)
        return std::nullopt;
    // The larger value is taken so that accepting the offer can't shorten the list: a limit of 50
    // becomes 80 for a target at 80, and stays 50 for one at 30.
    return OlderChanges{target->backup.id, std::max(backupLimit, target->backupsThrough)};
}

} // namespace corvane::BrowserSelection
