/*
 * Keeps the latest state per path and per unit, with `clock_` deciding which one holds where both
 * say something about a path.
 */
#include "Sources/Indexer/KnownStates.h"

namespace corvane {

void KnownStates::record(const std::vector<ChangeEntry>& entries)
{
    for (const ChangeEntry& entry : entries) {
        if (entry.isUnit)
            units_.insert_or_assign(entry.path, Unit{entry.knownNewerState() == ItemState::absent, ++clock_});
    }
    // Items get a later stamp than the units of the same set: with one unit at 1, the items are at
    // 2 and win in `state`.
    ++clock_;
    for (const ChangeEntry& entry : entries) {
        if (const std::optional<ItemState> state = entry.knownNewerState())
            states_.insert_or_assign(entry.path, Item{*state, clock_});
        else
            states_.erase(entry.path);
    }
}

std::optional<ItemState> KnownStates::state(std::string_view path) const
{
    if (states_.empty() && units_.empty())
        return std::nullopt;
    const Unit* latest = nullptr;
    anyFolderAbove(path, [&](std::string_view folder) {
        const auto unit = units_.find(folder);
        if (unit != units_.end() && (!latest || unit->second.at > latest->at))
            latest = &unit->second;
        // False keeps the walk going, so that the unit with the latest stamp is found and not just
        // the nearest.
        return false;
    });
    const auto item = states_.find(path);
    if (item != states_.end() && (!latest || item->second.at > latest->at))
        return item->second.state;
    return latest && latest->absent ? std::optional(ItemState::absent) : std::nullopt;
}

} // namespace corvane
