/*
 * Turns a flat list of changes into rows for display, gathering changes under the package or
 * folder they belong to. arrange groups by package and by direct parent; level places each change
 * under the outermost folder worth a row, and its result is put into an existing tree with
 * insertUnder. Groups are found in one pass and rows made in a second, so a row stands where its
 * first change stood. Maps and sets hold views and pointers into the caller's changes, which must
 * stay unaltered until the rows are built.
 */
#include "Sources/Browse/ChangeArrangement.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Language/NameOrder.h"
#include "Sources/Base/ParentPaths.h"
#include "Sources/Browse/FolderChains.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace corvane::ChangeArrangement {
namespace {

using platform::concat;
using platform::paths::isInside;

using ChangePointers = std::vector<const BrowseChange*>;
using FolderNames = std::unordered_set<std::string_view>;

ChangePointers pointers(const std::vector<BrowseChange>& changes)
{
    ChangePointers all;
    all.reserve(changes.size());
    for (const BrowseChange& change : changes)
        all.push_back(&change);
    return all;
}

/// The packages that have changes inside.
FolderNames openPackages(const ChangePointers& changes)
{
    FolderNames packages;
    for (const BrowseChange* change : changes) {
        if (change->isInsidePackage())
            packages.insert(*change->package);
    }
    return packages;
}

/// The open package that the change belongs to; empty where there is none.
std::string_view openPackage(const BrowseChange& change, const FolderNames& packages)
{
    return change.package && packages.contains(*change.package) ? std::string_view(*change.package)
                                                                : std::string_view();
}

struct Placing {
    std::vector<std::string_view> chain; // the folders around the change; a folder counts among its own
    std::string_view folder;             // whose row stands for the change; empty where it stands for itself
};

/// Changes below one folder, each with the folder under whose row it goes.
std::vector<Placing> placings(const ChangePointers& changes, const FolderNames& packages,
    const std::optional<std::string>& folder, const std::string& home)
{
    std::vector<Placing> placings;
    placings.reserve(changes.size());
    std::unordered_map<std::string_view, std::int64_t> counts;
    for (const BrowseChange* change : changes) {
        // Without a folder, changes in the home folder are chained from there, so that the folders
        // above it are not counted for them.
        std::string_view base = "/";
        if (folder)
            base = *folder;
        else if (change->path != home && isInside(change->path, home))
            base = home;
        const std::string_view last = change->isFolder ? change->path : parentOrRoot(change->path);
        placings.push_back({foldersBelow(base, last), {}});
        for (const std::string_view around : placings.back().chain)
            ++counts[around];
    }
    // A second pass, since the choice needs the counts of all changes. It takes the outermost
    // folder that has enough of them, or the open package if that comes first; where there is
    // neither, the change stands for itself.
    for (std::size_t index = 0; index < changes.size(); ++index) {
        const auto& chain = placings[index].chain;
        const std::string_view package = openPackage(*changes[index], packages);
        auto chosen = std::find_if(chain.begin(), chain.end(), [&](std::string_view candidate) {
            return candidate == package || counts[candidate] >= levelFolderMinimum;
        });
        if (chosen == chain.end())
            continue;
        // Folders that hold the same changes are one row, that of the deepest; a package is never looked into.
        while (*chosen != package && chosen + 1 != chain.end() && counts[*(chosen + 1)] == counts[*chosen])
            ++chosen;
        // With counts of 9 for Work, 9 for Work/Plans and 4 for Work/Plans/Old, and 9 reaching the
        // minimum, the row is Work/Plans.
        placings[index].folder = *chosen;
    }
    return placings;
}

FolderRow folderRow(const std::string& prefix, std::string_view path, const ChangeCounts& counts)
{
    FolderRow row;
    // carryLoaded recognises a row by this identifier, so a level must be reloaded with the prefix
    // it was first made with.
    row.id = concat(prefix, path);
    row.path = path;
    row.counts = counts;
    return row;
}

// Lists one level: single changes and unloaded folder rows, in the order of the changes. The limit
// applies to single changes alone, and moreChanges tells how many of these were left out; folder
// rows are listed however many there are.
ChangeLevel levelOf(const ChangePointers& changes, const std::optional<std::string>& folder, const std::string& home,
    std::int64_t limit, const std::string& prefix)
{
    const FolderNames packages = openPackages(changes);
    const std::vector<Placing> places = placings(changes, packages, folder, home);
    std::unordered_map<std::string_view, ChangeCounts> counts;
    for (std::size_t index = 0; index < changes.size(); ++index) {
        if (!places[index].folder.empty())
            counts[places[index].folder].count(*changes[index]);
    }
    ChangeLevel level;
    FolderNames listed;
    std::int64_t single = 0;
    for (std::size_t index = 0; index < changes.size(); ++index) {
        const std::string_view path = places[index].folder;
        if (path.empty()) {
            if (single < limit) {
                ++single;
                level.rows.emplace_back(*changes[index]);
            } else {
                ++level.moreChanges;
            }
        } else if (listed.insert(path).second) {
            FolderRow row = folderRow(prefix, path, counts[path]);
            row.includesSubfolders = true;
            row.isPackage = packages.contains(path);
            level.rows.emplace_back(std::move(row));
        }
    }
    return level;
}

/// Everything in a package, loaded.
std::vector<ChangeListRow> packageTree(const ChangePointers& changes, const std::string& folder)
{
    // The home folder has no influence here, as a folder is given, and the limit is the largest
    // number so that nothing is left out.
    std::vector<ChangeListRow> rows =
        levelOf(changes, folder, "/", std::numeric_limits<std::int64_t>::max(), shownPrefix).rows;
    std::unordered_map<std::string_view, ChangePointers> contents;
    for (const ChangeListRow& row : rows) {
        // The entries are made first, empty, so that the next loop can tell the folders of this
        // level from other folders on a change's path. Their keys are views into the rows, so no
        // row may be added or removed while the map is in use.
        if (row.folder())
            contents[row.folder()->path];
    }
    if (contents.empty())
        return rows;
    for (const BrowseChange* change : changes) {
        // Walks from the change itself up to the root, because a folder that has changed counts
        // among its own contents.
        for (std::string_view path = change->path; path != "/"; path = parentOrRoot(path)) {
            if (const auto found = contents.find(path); found != contents.end())
                found->second.push_back(change);
        }
    }
    for (ChangeListRow& row : rows) {
        if (FolderRow* inner = row.folder()) {
            inner->rows = packageTree(contents[inner->path], inner->path);
            inner->isLoaded = true;
        }
    }
    return rows;
}

const BrowseChange* firstChange(const ChangeListRow& row)
{
    if (row.change())
        return row.change();
    for (const ChangeListRow& inner : row.folder()->rows) {
        if (const BrowseChange* change = firstChange(inner))
            return change;
    }
    return nullptr;
}

/// The path by which a row takes its place among others.
const std::string& orderPath(const ChangeListRow& row)
{
    // A row without loaded changes is placed by its folder's own path.
    const BrowseChange* change = firstChange(row);
    return change ? change->path : row.folder()->path;
}

// Inserts the packages in one pass over both lists. The rows keep their order and are expected in
// name order by orderPath already; each package goes before the first row that sorts after it, and
// the rest go to the end.
std::vector<ChangeListRow> merge(std::vector<ChangeListRow> rows, std::vector<FolderRow> packages)
{
    const platform::NameOrder order;
    order.sort(packages, [](const FolderRow& package) -> const std::string& { return package.path; });
    std::vector<ChangeListRow> merged;
    merged.reserve(rows.size() + packages.size());
    auto next = packages.begin();
    for (ChangeListRow& row : rows) {
        for (; next != packages.end() && order(next->path, orderPath(row)); ++next)
            merged.emplace_back(std::move(*next));
        merged.push_back(std::move(row));
    }
    for (; next != packages.end(); ++next)
        merged.emplace_back(std::move(*next));
    return merged;
}

ChangeCounts tally(const ChangePointers& changes)
{
    ChangeCounts counts;
    for (const BrowseChange* change : changes)
        counts.count(*change);
    return counts;
}

ChangeListRow packageRow(std::string_view package, const ChangePointers& changes)
{
    FolderRow row = folderRow(packagePrefix, package, tally(changes));
    row.includesSubfolders = true;
    row.isPackage = true;
    row.rows = packageTree(changes, row.path);
    row.isLoaded = true;
    return row;
}

ChangeListRow parentRow(std::string_view folder, const ChangePointers& changes)
{
    FolderRow row = folderRow(shownPrefix, folder, tally(changes));
    for (const BrowseChange* change : changes)
        row.rows.emplace_back(*change);
    row.isLoaded = true;
    return row;
}

} // namespace

// Each change ends up in one place: its open package, its parent's row or a row of its own. A
// changed folder is grouped with the items beside it, under its parent, not under itself as in
// levelOf.
std::vector<ChangeListRow> arrange(const std::vector<BrowseChange>& changes, std::vector<FolderRow> packages)
{
    const FolderNames open = openPackages(pointers(changes));
    std::unordered_map<std::string_view, ChangePointers> inPackage;
    std::unordered_map<std::string_view, ChangePointers> inFolder; // directly, and in no open package
    // By reference: the second loop recognises the first change of a group by its address.
    for (const BrowseChange& change : changes) {
        if (const std::string_view package = openPackage(change, open); !package.empty())
            inPackage[package].push_back(&change);
        else
            inFolder[parentOrRoot(change.path)].push_back(&change);
    }
    std::vector<ChangeListRow> rows;
    for (const BrowseChange& change : changes) {
        if (const std::string_view package = openPackage(change, open); !package.empty()) {
            const ChangePointers& inside = inPackage[package];
            if (inside.front() == &change)
                rows.push_back(packageRow(package, inside));
            continue;
        }
        const std::string_view folder = parentOrRoot(change.path);
        const ChangePointers& beside = inFolder[folder];
        // A folder with fewer changes than the minimum gets no row; its changes stay single, each
        // at its own place.
        if (static_cast<std::int64_t>(beside.size()) < parentFolderMinimum)
            rows.emplace_back(change);
        else if (beside.front() == &change)
            rows.push_back(parentRow(folder, beside));
    }
    return packages.empty() ? rows : merge(std::move(rows), std::move(packages));
}

ChangeLevel level(const std::vector<BrowseChange>& changes, const std::optional<std::string>& folder,
    const std::string& home, std::int64_t limit, const std::string& prefix)
{
    return levelOf(pointers(changes), folder, home, limit, prefix);
}

// Collects the changes that the rows hold, in the order shown. Folder rows that aren't loaded add
// nothing.
std::vector<BrowseChange> flatten(const std::vector<ChangeListRow>& rows)
{
    std::vector<BrowseChange> changes;
    for (const ChangeListRow& row : rows) {
        if (row.change()) {
            changes.push_back(*row.change());
        } else {
            std::vector<BrowseChange> inner = flatten(row.folder()->rows);
            std::move(inner.begin(), inner.end(), std::back_inserter(changes));
        }
    }
    return changes;
}

std::vector<ChangeListRow> insertUnder(
    const ChangeLevel& level, const std::string& folder, std::vector<ChangeListRow> rows)
{
    for (ChangeListRow& row : rows) {
        FolderRow* around = row.folder();
        if (!around)
            continue;
        if (around->path == folder) {
            // Loaded subfolders are carried over, so that a reload of this level doesn't empty
            // them.
            around->rows = carryLoaded(level.rows, around->rows);
            around->isLoaded = true;
            around->moreChanges = level.moreChanges;
        } else if (isInside(folder, around->path)) {
            // Goes down just the branches around the folder; if no row has it, the rows come back
            // unchanged.
            around->rows = insertUnder(level, folder, std::move(around->rows));
        }
    }
    return rows;
}

std::vector<ChangeListRow> carryLoaded(std::vector<ChangeListRow> rows, const std::vector<ChangeListRow>& old)
{
    std::unordered_map<std::string_view, const FolderRow*> loaded;
    for (const ChangeListRow& row : old) {
        if (row.folder() && row.folder()->isLoaded)
            loaded.emplace(row.folder()->id, row.folder());
    }
    for (ChangeListRow& row : rows) {
        if (!row.folder())
            continue;
        const auto before = loaded.find(row.folder()->id);
        // Identifier and counts decide: if both agree, the old row is taken whole, with everything
        // loaded below it; otherwise the new row stays as it came.
        if (before != loaded.end() && before->second->counts == row.folder()->counts)
            row = *before->second;
    }
    return rows;
}

// Nothing means that no row stands for the folder; false, that its row is listed but not loaded
// yet.
std::optional<bool> loadedState(const std::vector<ChangeListRow>& rows, const std::string& folder)
{
    for (const ChangeListRow& row : rows) {
        if (!row.folder())
            continue;
        if (row.folder()->path == folder)
            return row.folder()->isLoaded;
        if (const auto inner = loadedState(row.folder()->rows, folder))
            return inner;
    }
    return std::nullopt;
}

// Counts an open package as one item, whatever has changed in it and including a change of the
// package itself: three changes in one package and two elsewhere make 3.
std::int64_t itemCount(const std::vector<BrowseChange>& changes)
{
    const FolderNames packages = openPackages(pointers(changes));
    const auto single = std::count_if(changes.begin(), changes.end(),
        [&](const BrowseChange& change) { return openPackage(change, packages).empty(); });
    return single + static_cast<std::int64_t>(packages.size());
}

} // namespace corvane::ChangeArrangement
