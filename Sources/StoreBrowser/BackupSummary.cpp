/*
 * Turns the raw changes of one backup into the units that a list shows. `classifyAndMerge` leaves
 * one entry for each path, which `BackupSummary::of` relies on when it folds packages and counts
 * hidden changes; `values` then converts the first units into rows.
 */
#include "Sources/StoreBrowser/BackupSummary.h"

#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Browse/ChangeArrangement.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"

#include <map>
#include <span>
#include <string_view>
#include <unordered_map>

namespace corvane {
namespace {

void mergeInto(IndexedChange& kept, const IndexedChange& other)
{
    // Visibility and certainty are settled separately. If `kept` is certain but hidden and `other`
    // is uncertain but shown, the result has the content of `kept` and the placement of `other`.
    const BrowseChange& placed = kept.change.isHidden() ? other.change : kept.change;
    // Copied by value, because `placed` may refer to `kept`, which the next step can overwrite.
    const Placement placement{placed.hidden, placed.package, placed.shownByChoice};
    if (!kept.isCertain && other.isCertain)
        kept = other;
    kept.change.hidden = placement.hidden;
    kept.change.package = placement.package;
    kept.change.shownByChoice = placement.shownByChoice;
}

const std::string& pathOfUnit(const BackupSummary::Unit& unit)
{
    const auto* single = std::get_if<IndexedChange>(&unit);
    return single ? single->change.path : std::get<BackupSummary::Package>(unit).path;
}

} // namespace

std::vector<IndexedChange> classifyAndMerge(std::vector<IndexedChange> changes, const ChangeClassifier& classifier)
{
    for (IndexedChange& indexed : changes) {
        BlockingWork::checkCancellation();
        indexed.change = classifier.apply(std::move(indexed.change));
    }
    // Positions are found first and changed afterwards: the table's keys point into the changes.
    std::vector<std::pair<std::size_t, std::size_t>> repeats; // a path's first position, and a later one
    {
        std::unordered_map<std::string_view, std::size_t> firstOfPath;
        firstOfPath.reserve(changes.size());
        for (std::size_t index = 0; index < changes.size(); ++index) {
            // For a path at positions 0, 4 and 7 this notes (0, 4) and (0, 7), so every repeat
            // merges into the first position and in the original order.
            if (const auto [first, isNew] = firstOfPath.try_emplace(changes[index].change.path, index); !isNew)
                repeats.emplace_back(first->second, index);
        }
    }
    for (const auto& [first, later] : repeats) {
        mergeInto(changes[first], changes[later]);
        // The empty path marks the entry for removal below. Erasing it here would shift the
        // positions still to come.
        changes[later].change.path.clear();
    }
    std::erase_if(changes, [](const IndexedChange& indexed) { return indexed.change.path.empty(); });
    return changes;
}

BackupSummary BackupSummary::of(std::vector<IndexedChange> merged)
{
    BackupSummary summary;
    std::map<std::string, Package> packages;
    // A pass of its own, since a package's own entry may come before those inside it. Only
    // packages with something shown inside get an entry here.
    for (const IndexedChange& indexed : merged) {
        const BrowseChange& change = indexed.change;
        if (change.isHidden())
            summary.hidden.count(change);
        else if (change.isInsidePackage())
            packages[*change.package].counts.count(change);
    }
    for (IndexedChange& indexed : merged) {
        const BrowseChange& change = indexed.change;
        if (change.isHidden() || change.isInsidePackage())
            continue;
        // A package without shown changes inside isn't found, and its entry stays a single unit.
        if (const auto package = change.package ? packages.find(change.path) : packages.end();
            package != packages.end()) {
            package->second.counts.count(change);
            // Done after counting and before the move, since `change` refers to the entry that is
            // moved away.
            indexed.change.shownByChoice = std::nullopt;
            package->second.own = std::move(indexed);
        } else {
            summary.shown.emplace_back(std::move(indexed));
        }
    }
    for (auto& [path, package] : packages) {
        package.path = path;
        summary.shown.emplace_back(std::move(package));
    }
    sortByPath(summary.shown, pathOfUnit);
    return summary;
}

BackupSummary::Values BackupSummary::values(std::int64_t count, PathBackups& backups) const
{
    Values values;
    // `count` must lie between 0 and `shownCount()`; `first` doesn't check it.
    for (const Unit& unit : std::span(shown).first(static_cast<std::size_t>(count))) {
        if (const auto* single = std::get_if<IndexedChange>(&unit)) {
            values.changes.push_back(single->shown(backups));
            continue;
        }
        const Package& package = std::get<Package>(unit);
        FolderRow& row = values.packages.emplace_back();
        row.id = ChangeArrangement::packagePrefix + package.path;
        row.path = package.path;
        row.counts = package.counts;
        row.includesSubfolders = true;
        row.isPackage = true;
        // Not every package has an own entry, so `ownChanges` can be shorter than `packages` and
        // must not be matched by position.
        if (package.own)
            values.ownChanges.push_back(package.own->shown(backups));
    }
    return values;
}

} // namespace corvane
