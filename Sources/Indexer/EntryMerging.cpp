#include "Sources/Indexer/ChangeSetBuilder.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace corvane {

using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ChangeEvent::Kind;

namespace {

Kind kindOf(Change change)
{
    switch (change) {
    case Change::added: return Kind::created;
    case Change::removed: return Kind::removed;
    case Change::modified: return Kind::modified;
    case Change::metadata: return Kind::metadata;
    }
    return Kind::none;
}

/// Whether the item is a folder on the sides that have it, as far as that is known.
bool isFolder(std::optional<ItemState> older, std::optional<ItemState> newer, bool eitherIsDirectory)
{
    if (!newer)
        return eitherIsDirectory;
    switch (*newer) {
    case ItemState::directory: return older != ItemState::file;
    case ItemState::absent: return older == ItemState::directory || (!older && eitherIsDirectory);
    case ItemState::file: return false;
    }
    return false;
}

bool isNoFolder(std::optional<ItemState> state) { return state && state != ItemState::directory; }

/// A folder that another one took the place of.
bool isReplacedFolder(const ChangeEntry& entry)
{
    return entry.change == Change::modified && entry.isDirectory && entry.olderState != ItemState::file &&
           containsAny(entry.evidence, Evidence::wholeItem);
}

std::optional<ChangeEntry> merged(const ChangeEntry& first, const ChangeEntry& second)
{
    const std::optional<ItemState> older = first.olderState;
    const std::optional<ItemState> newer = second.newerState;
    const auto classified =
        ChangeSetBuilder::classifyChange(older, newer, kindOf(first.change) | kindOf(second.change));
    if (!classified)
        return std::nullopt;
    const bool changesType = isPresent(older) && isPresent(newer) && older != newer;
    const bool folder = !changesType && isFolder(older, newer, first.isDirectory || second.isDirectory);
    const bool staysFolder =
        folder && (classified->change == Change::modified || classified->change == Change::metadata);
    const bool wasAway = first.change == Change::removed || first.newerState == ItemState::file;
    if (staysFolder && !wasAway && !isReplacedFolder(first) && !isReplacedFolder(second))
        return std::nullopt;

    ChangeEntry entry(second.path, classified->change, folder || (changesType && newer == ItemState::directory),
        folder || changesType, older, newer, first.olderBasis, second.newerBasis);
    entry.certain = entry.certain && first.certain && second.certain;
    entry.evidence = (first.evidence | second.evidence) & ~Evidence::wholeItem;
    entry.evidence |= Evidence::merged;
    if (entry.isUnit && !ChangeSetBuilder::listsNoContents(first) && !ChangeSetBuilder::listsNoContents(second))
        entry.evidence |= Evidence::wholeItem;
    if (entry.change == Change::added)
        entry.movedFrom = second.change == Change::added ? second.movedFrom : first.movedFrom;
    return entry;
}

/// What the older set has moved into a folder that the newer set has moved on, as entries of the newer set: there the
/// folder stands for it.
std::vector<ChangeEntry> takenAlong(
    const std::vector<ChangeEntry>& olderEntries, const std::vector<ChangeEntry>& newerEntries)
{
    PathMap<std::string> moves; // from the old paths
    for (const ChangeEntry& entry : newerEntries) {
        if (entry.movedFrom)
            moves.emplace(*entry.movedFrom, entry.path);
    }
    std::vector<ChangeEntry> entries;
    for (const ChangeEntry& entry : olderEntries) {
        if (moves.empty() || !ChangeSetBuilder::isMovedIn(entry) || moves.contains(entry.path) ||
            ChangeSetBuilder::find(entry.path, newerEntries))
            continue;
        anyFolderAbove(entry.path, [&](std::string_view folder) {
            const auto move = moves.find(folder);
            if (move == moves.end())
                return !!ChangeSetBuilder::find(folder, newerEntries); // it went with that folder
            ChangeEntry& taken = entries.emplace_back(entry);
            taken.path = move->second + entry.path.substr(folder.size());
            taken.movedFrom = entry.path;
            taken.newerBasis = StateBasis::assumed;
            taken.certain = false;
            return true;
        });
    }
    return entries;
}

/// Where the older backup has what the backup between the sets has at `path`. Nothing where it came in between.
std::optional<std::string> originOf(const std::string& path, const std::vector<ChangeEntry>& olderEntries)
{
    const ChangeEntry* arrival = ChangeSetBuilder::find(path, olderEntries);
    const auto isArrivedFolder = [&](std::string_view folder) {
        arrival = ChangeSetBuilder::find(folder, olderEntries);
        return arrival && arrival->change == Change::added;
    };
    if (arrival ? arrival->change != Change::added : !anyFolderAbove(path, isArrivedFolder))
        return path;
    return arrival->movedFrom ? std::optional(*arrival->movedFrom + path.substr(arrival->path.size())) : std::nullopt;
}

} // namespace

const ChangeEntry* ChangeSetBuilder::find(std::string_view path, const std::vector<ChangeEntry>& entries)
{
    const auto found = std::ranges::lower_bound(entries, path, {}, &ChangeEntry::path);
    return found != entries.end() && found->path == path ? &*found : nullptr;
}

std::vector<ChangeEntry> ChangeSetBuilder::mergeEntries(
    const std::vector<ChangeEntry>& olderEntries, std::vector<ChangeEntry> newerEntries)
{
    std::ranges::move(takenAlong(olderEntries, newerEntries), std::back_inserter(newerEntries));
    PathSet movedOn;
    for (ChangeEntry& entry : newerEntries) {
        if (!entry.movedFrom)
            continue;
        movedOn.insert(*entry.movedFrom);
        if (const ChangeEntry* arrival = find(*entry.movedFrom, olderEntries); arrival && isMovedIn(*arrival))
            entry.evidence &= ~Evidence::unitContents;
        entry.movedFrom = originOf(*entry.movedFrom, olderEntries);
    }
    PathSet packages;
    for (const std::vector<ChangeEntry>* entries : {&olderEntries, &std::as_const(newerEntries)}) {
        for (const ChangeEntry& entry : *entries) {
            if (listsNoContents(entry))
                packages.insert(entry.path);
        }
    }
    std::unordered_map<std::string_view, const ChangeEntry*> newer;
    PathSet newerFolders; // that came, went or were replaced as a whole
    PathSet replacedFolders;
    for (const ChangeEntry& entry : newerEntries) {
        newer.emplace(entry.path, &entry);
        if (entry.isUnit)
            newerFolders.insert(entry.path);
        if (isReplacedFolder(entry))
            replacedFolders.insert(entry.path);
    }

    std::vector<ChangeEntry> entries;
    PathSet transientFolders; // a folder only in the backup between the sets
    for (const ChangeEntry& entry : olderEntries) {
        const auto second = newer.find(entry.path);
        if (second == newer.end()) {
            ChangeEntry& kept = entries.emplace_back(entry);
            const auto wasMoved = [&](std::string_view folder) { return newerFolders.contains(folder); };
            const auto wasReplaced = [&](std::string_view folder) { return replacedFolders.contains(folder); };
            if (isMovedIn(entry) && anyFolderAbove(entry.path, wasReplaced)) {
                kept.newerBasis = StateBasis::assumed; // the folder may have come back
                kept.certain = false;
            } else if (anyFolderAbove(entry.path, wasMoved)) { // what lies at this path now, the newer set doesn't say
                kept.newerState.reset();
                kept.newerBasis.reset();
                kept.certain = false;
            }
        } else {
            ChangeEntry first = entry;
            if (second->second->change == Change::removed && entry.mayHaveReplaced() && !movedOn.contains(entry.path))
                first.olderState.reset(); // a guess hides no deletion
            if (std::optional<ChangeEntry> both = merged(first, *second->second))
                entries.push_back(std::move(*both));
            if (entry.newerState == ItemState::directory && isNoFolder(entry.olderState) &&
                isNoFolder(second->second->newerState))
                transientFolders.insert(entry.path);
            newer.erase(second);
        }
    }
    const auto wasGone = [&](std::string_view folder) {
        const ChangeEntry* gone = find(folder, olderEntries);
        return gone && gone->isUnit && gone->change != Change::added;
    };
    PathSet origins; // two paths may lead to one, where a folder's name was used again
    for (const auto& [path, entry] : newer) {
        const std::string origin = entry->change == Change::removed // from a folder that the older set has moved
                                       ? originOf(entry->path, olderEntries).value_or(entry->path)
                                       : entry->path;
        if (origin != path && (newer.contains(origin) || find(origin, olderEntries) || !origins.insert(origin).second))
            continue; // another item has come there, or its removal is told already
        ChangeEntry& kept = entries.emplace_back(*entry);
        if (origin != path) { // what lies there now, the entry doesn't say
            kept.path = origin;
            kept.newerState.reset();
            kept.newerBasis.reset();
        }
        if (anyFolderAbove(origin, wasGone)) { // what lay at this path before, the older set doesn't say
            kept.olderState.reset();
            kept.olderBasis.reset();
            kept.certain = false;
        }
    }
    // Where such a folder was moved, one of the sets says nothing of its contents.
    std::erase_if(entries, [&](const ChangeEntry& entry) {
        return anyFolderAbove(entry.path, [&](std::string_view folder) { return transientFolders.contains(folder); });
    });
    std::ranges::sort(entries, {}, &ChangeEntry::path);
    return collapseFolders(std::move(entries), std::move(packages));
}

} // namespace corvane
