/*
 * Reads an item's state before and after its events from the union of their kinds. The union keeps
 * no order, so a rename, or a creation together with a removal, leaves both sides unknown.
 */
#include "Sources/Indexer/StateInference.h"

namespace corvane {

using Kind = ChangeEvent::Kind;

namespace {

std::optional<ItemState> presentState(Kind kinds, Kind provingKinds)
{
    // The directory flag alone proves no presence; it only picks the type once another kind has
    // proved it.
    if (!containsAny(kinds, provingKinds))
        return std::nullopt;
    return containsAny(kinds, Kind::directory) ? ItemState::directory : ItemState::file;
}

} // namespace

std::optional<ItemState> StateInference::olderState(Kind kinds)
{
    if (containsAny(kinds, Kind::renamed) || containsAll(kinds, Kind::created | Kind::removed))
        return std::nullopt;
    if (containsAny(kinds, Kind::created))
        return ItemState::absent;
    return presentState(kinds, Kind::modified | Kind::removed | Kind::metadata);
}

std::optional<ItemState> StateInference::newerState(Kind kinds)
{
    if (containsAny(kinds, Kind::renamed) || containsAll(kinds, Kind::created | Kind::removed))
        return std::nullopt;
    if (containsAny(kinds, Kind::removed))
        return ItemState::absent;
    return presentState(kinds, Kind::created | Kind::modified | Kind::metadata);
}

} // namespace corvane
