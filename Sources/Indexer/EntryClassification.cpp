/*
 * Decides how an item changed between two backups and turns the results of a direct comparison
 * into entries. For recorded events the decision rests on the item's state on both sides, with the
 * event kinds filling in where a state is unknown. A direct comparison already names the change,
 * so there the backup contents serve only to tell folders from files.
 */
#include "Sources/Indexer/ChangeSetBuilder.h"

#include <algorithm>

namespace corvane {

using Change = ChangeEntry::Change;
using Kind = ChangeEvent::Kind;

// The second value of the result is true only when both states are known.
std::optional<ChangeSetBuilder::Classification> ChangeSetBuilder::classifyChange(
    std::optional<ItemState> older, std::optional<ItemState> newer, Kind kinds, bool listedOnly)
{
    const Kind comingAndGoing = kinds & (Kind::created | Kind::removed);
    if (older && newer) {
        const bool was = older != ItemState::absent;
        const bool is = newer != ItemState::absent;
        // Absent on both sides, such as an item created and removed again between the backups,
        // gives no entry.
        if (!was && !is)
            return std::nullopt;
        if (was != is)
            return Classification{is ? Change::added : Change::removed, true};
        const bool metadataOnly = containsAny(kinds, Kind::metadata) &&
                                  !containsAny(kinds, Kind::created | Kind::modified | Kind::removed | Kind::renamed);
        return Classification{metadataOnly && !listedOnly ? Change::metadata : Change::modified, true};
    }
    if (older == ItemState::absent)
        return Classification{Change::added, false};
    if (newer == ItemState::absent)
        return Classification{Change::removed, false};
    // Created or removed must stand alone to decide. When both occurred their order is unknown, so
    // the item falls through to modified.
    if (!older && comingAndGoing == Kind::created)
        return Classification{Change::added, false};
    if (!newer && comingAndGoing == Kind::removed)
        return Classification{Change::removed, false};
    return Classification{Change::modified, false};
}

std::vector<ChangeEntry> ChangeSetBuilder::entriesFromCompare(const std::vector<CompareEntry>& items,
    const BackupPoint& older, const BackupPoint& newer, BackupContents* contents)
{
    std::vector<ChangeEntry> entries;
    for (const CompareEntry& item : items) {
        const bool removed = item.change == CompareEntry::Change::removed;
        const bool changed = item.change == CompareEntry::Change::changed;
        // A removed item exists only in the older backup, so it is looked up there.
        const std::optional<ItemState> held =
            contents ? contents->state(item.path, removed ? older : newer) : std::nullopt;
        // Without a known state, a missing size marks a folder.
        const bool isDirectory = held ? held == ItemState::directory : !item.size;
        if (changed && isDirectory)
            continue;
        const ItemState state = isDirectory ? ItemState::directory : ItemState::file;
        const Change change = removed                 ? Change::removed
                              : !changed              ? Change::added
                              : item.isMetadataOnly() ? Change::metadata
                                                      : Change::modified;
        entries.emplace_back(item.path, change, isDirectory, isDirectory,
            change == Change::added ? ItemState::absent : state, removed ? ItemState::absent : state,
            StateBasis::compare, StateBasis::compare, true, ChangeEntry::Evidence::compare);
    }
    entries = dropInsideUnits(std::move(entries));
    // ChangeSetBuilder::find uses a binary search, so the entries must be in path order.
    std::ranges::stable_sort(entries, {}, &ChangeEntry::path);
    return entries;
}

} // namespace corvane
