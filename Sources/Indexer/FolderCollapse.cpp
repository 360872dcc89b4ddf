/*
 * Reduces a list of change entries so that a folder's entry can speak for what lies below it.
 * Entries below a package, a unit without `wholeItem` evidence, are dropped, while added and
 * removed folders become units whose contents stay in the list, marked `unitContents`.
 * `collapseFolders` does this in one pass over a state that fills as it goes, so a folder has to
 * come before its contents; `dropInsideUnits` gathers the packages first and doesn't depend on the
 * order.
 */
#include "Sources/Base/FileExtension.h"
#include "Sources/Indexer/ChangeSetBuilder.h"

#include <algorithm>

namespace corvane {

using Evidence = ChangeEntry::Evidence;

namespace {

/// Whether the entry of one of the folders stands for this one.
bool isCovered(const ChangeEntry& entry, const PathSet& folders, const PathSet& moved)
{
    if (folders.empty() || ChangeSetBuilder::isMovedIn(entry))
        return false;
    const bool mayHaveLeft = entry.change == ChangeEntry::Change::removed &&
                             !containsAny(entry.evidence, Evidence::unitContents) && !isInsidePackage(entry.path);
    bool covered = false;
    // A moved folder is tested first and ends the walk uncovered for a removal that may have left
    // it, even if that folder is itself in the set.
    anyFolderAbove(entry.path, [&](std::string_view folder) {
        const bool hasLeft = mayHaveLeft && moved.contains(folder);
        covered = !hasLeft && folders.contains(folder);
        return hasLeft || covered;
    });
    return covered;
}

} // namespace

bool ChangeSetBuilder::listsNoContents(const ChangeEntry& entry)
{
    return entry.isUnit && !containsAny(entry.evidence, Evidence::wholeItem);
}

bool ChangeSetBuilder::isMovedIn(const ChangeEntry& entry)
{
    return entry.change == ChangeEntry::Change::added && entry.movedFrom && isPresent(entry.newerState) &&
           !containsAny(entry.evidence, Evidence::unitContents) && !isInsidePackage(entry.path);
}

PathSet ChangeSetBuilder::movedFolders(const std::vector<ChangeEntry>& entries)
{
    PathSet folders;
    for (const ChangeEntry& entry : entries) {
        if (entry.isDirectory && entry.movedFrom)
            folders.insert(*entry.movedFrom);
    }
    return folders;
}

std::optional<ChangeEntry> ChangeSetBuilder::collapseFolderEntry(ChangeEntry entry, CollapseState& state)
{
    if (isCovered(entry, state.packages, state.moved))
        return std::nullopt;
    if (listsNoContents(entry))
        state.packages.insert(entry.path);

    // With the folders `/a` and `/a/b` and the file `/a/b/c` all added, `/a` becomes the unit. The
    // other two are kept as its contents, and `/a/b` doesn't enter the set.
    if (isCovered(entry, state.folders, state.moved)) {
        if (entry.isUnit && containsAny(entry.evidence, Evidence::wholeItem)) {
            entry.isUnit = false;
            entry.evidence &= ~Evidence::wholeItem;
        }
        entry.evidence |= Evidence::unitContents;
        return entry;
    }

    // Cleared only now, because both checks above read the flag through `isCovered`.
    entry.evidence &= ~Evidence::unitContents;
    const bool isWhole = entry.change == ChangeEntry::Change::added || entry.change == ChangeEntry::Change::removed;
    if (!entry.isUnit && entry.isDirectory && isWhole) {
        entry.isUnit = true;
        entry.evidence |= Evidence::wholeItem;
    }
    if (entry.isUnit)
        state.folders.insert(entry.path);
    return entry;
}

std::vector<ChangeEntry> ChangeSetBuilder::collapseFolders(std::vector<ChangeEntry> entries, PathSet packages)
{
    // The old paths are collected here because the loop moves the entries away.
    CollapseState state{std::move(packages), {}, movedFolders(entries)};
    std::vector<ChangeEntry> kept;
    kept.reserve(entries.size());
    for (ChangeEntry& entry : entries) {
        if (std::optional<ChangeEntry> folded = collapseFolderEntry(std::move(entry), state))
            kept.push_back(std::move(*folded));
    }
    return kept;
}

std::vector<ChangeEntry> ChangeSetBuilder::dropInsideUnits(std::vector<ChangeEntry> entries)
{
    PathSet packages;
    for (const ChangeEntry& entry : entries) {
        if (listsNoContents(entry))
            packages.insert(entry.path);
    }
    const PathSet moved = movedFolders(entries);
    std::erase_if(entries, [&](const ChangeEntry& entry) { return isCovered(entry, packages, moved); });
    return entries;
}

} // namespace corvane
