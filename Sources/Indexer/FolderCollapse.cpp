#include "Sources/Base/FileExtension.h"
#include "Sources/Indexer/ChangeSetBuilder.h"

#include <algorithm>

namespace corvane {

using Evidence = ChangeEntry::Evidence;

namespace {

bool isBelowAny(std::string_view path, const PathSet& folders)
{
    return !folders.empty() && anyFolderAbove(path, [&](std::string_view folder) { return folders.contains(folder); });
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

std::optional<ChangeEntry> ChangeSetBuilder::collapseFolderEntry(ChangeEntry entry, CollapseState& state)
{
    const bool staysListed = isMovedIn(entry);
    if (!staysListed && isBelowAny(entry.path, state.packages))
        return std::nullopt;
    if (listsNoContents(entry))
        state.packages.insert(entry.path);

    if (!staysListed && isBelowAny(entry.path, state.folders)) {
        if (entry.isUnit && containsAny(entry.evidence, Evidence::wholeItem)) {
            entry.isUnit = false;
            entry.evidence &= ~Evidence::wholeItem;
        }
        entry.evidence |= Evidence::unitContents;
        return entry;
    }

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
    CollapseState state{std::move(packages), {}};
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
    std::erase_if(
        entries, [&](const ChangeEntry& entry) { return !isMovedIn(entry) && isBelowAny(entry.path, packages); });
    return entries;
}

} // namespace corvane
