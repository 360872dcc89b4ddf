/*
 * Decides whether an item is shown or hidden by laying the user's folder choices over the
 * placement from the finder. The overload for a path does just that, the one for a change adds the
 * rule for moves, and `apply` writes the outcome into the change.
 */
#include "Sources/Browse/Visibility/ChangeClassifier.h"

#include <utility>

namespace corvane {

// `home_` is declared before `finder_`, so it is already set when the fallback finder is made from
// it.
ChangeClassifier::ChangeClassifier(
    std::string home, FolderOverrides overrides, std::shared_ptr<FinderVisibility> finder)
    : home_(std::move(home)),
      overrides_(std::move(overrides)),
      finder_(finder ? std::move(finder) : std::make_shared<FinderVisibility>(home_))
{}

Placement ChangeClassifier::placement(const std::string& path, bool isFolder) const
{
    Placement placement = finder_->placement(path, isFolder);
    const auto choice = overrides_.choice(path);
    if (!choice)
        return placement;
    if (choice->second == ChangeVisibility::hidden) {
        placement.hidden = HiddenReason{HiddenReason::Kind::yourChoice, choice->first};
    } else if (placement.hidden) {
        // `shownByChoice` is set only where the choice really uncovers a hidden item.
        placement.hidden = std::nullopt;
        placement.shownByChoice = choice->first;
    }
    return placement;
}

Placement ChangeClassifier::placement(const BrowseChange& change) const
{
    Placement placement = this->placement(change.path, change.isFolder);
    // A choice that covers the new path outranks the rule for moves.
    if (!placement.hidden || !change.movedFrom || overrides_.choice(change.path))
        return placement;
    if (!isHidden(*change.movedFrom, change.isFolder))
        placement.hidden = std::nullopt;
    return placement;
}

BrowseChange ChangeClassifier::apply(BrowseChange change) const
{
    Placement placement = this->placement(change);
    change.hidden = std::move(placement.hidden);
    change.package = std::move(placement.package);
    change.shownByChoice = std::move(placement.shownByChoice);
    return change;
}

} // namespace corvane
