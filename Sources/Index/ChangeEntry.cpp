/*
 * Builds change entries whose bases and certainty fit their states, and hashes them.
 */
#include "Sources/Index/ChangeEntry.h"

#include "Sources/Base/Hashing.h"

#include <utility>

namespace corvane {

namespace {

bool isObservedState(const std::optional<StateBasis>& basis) { return basis && isObserved(*basis); }

} // namespace

// Relies on the members' order of declaration: certain is worked out from the bases after those
// without a state were dropped. Live and compare together make an entry certain, live and assumed
// don't; a given certain_ overrides both.
ChangeEntry::ChangeEntry(std::string path_, Change change_, bool isDirectory_, bool isUnit_,
    std::optional<ItemState> olderState_, std::optional<ItemState> newerState_, std::optional<StateBasis> olderBasis_,
    std::optional<StateBasis> newerBasis_, std::optional<bool> certain_, Evidence evidence_,
    std::optional<std::string> movedFrom_)
    : path(std::move(path_)),
      change(change_),
      isDirectory(isDirectory_),
      isUnit(isUnit_),
      olderState(olderState_),
      newerState(newerState_),
      olderBasis(olderState_ ? olderBasis_ : std::nullopt),
      newerBasis(newerState_ ? newerBasis_ : std::nullopt),
      certain(certain_.value_or(isObservedState(olderBasis) && isObservedState(newerBasis))),
      evidence(evidence_),
      movedFrom(std::move(movedFrom_))
{}

std::optional<ItemState> ChangeEntry::knownNewerState() const
{
    return isObservedState(newerBasis) ? newerState : std::nullopt;
}

} // namespace corvane

std::size_t std::hash<corvane::ChangeEntry>::operator()(const corvane::ChangeEntry& entry) const noexcept
{
    // These are the fields that the defaulted comparison covers, so equal entries hash alike. A
    // field that equality ignores must stay out of here.
    return corvane::hashOf(entry.path, entry.change, entry.isDirectory, entry.isUnit, entry.olderState,
        entry.newerState, entry.olderBasis, entry.newerBasis, entry.certain, entry.evidence, entry.movedFrom);
}
