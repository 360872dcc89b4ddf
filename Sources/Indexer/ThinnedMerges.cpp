#include "Sources/Indexer/IndexUpdate.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/Base/FolderMoves.h"

#include <algorithm>

namespace corvane {

using Status = ChangeSetRecord::Status;

namespace {

/// An item that a backup holds, or may hold, followed through the sets after that backup.
struct Trail {
    const std::string* path; // in that backup
    std::string place;       // in the backup that was reached
    bool isInBackup;         // surely
    enum class End { open, cameLater, removed, folderWent } end = End::open;

    void follow(const std::vector<ChangeEntry>& entries, const PathMap<const std::string*>& moves);
};

/// Follows the trail through one set, whose moves are given by their old paths.
void Trail::follow(const std::vector<ChangeEntry>& entries, const PathMap<const std::string*>& moves)
{
    const ChangeEntry* const own = ChangeSetBuilder::find(place, entries);
    if (own && own->change == ChangeEntry::Change::added && !isInBackup) {
        end = End::cameLater;
        return;
    }
    isInBackup = isInBackup || own || moves.contains(place);
    const auto followMove = [&](std::string_view path) {
        const auto move = moves.find(path);
        if (move != moves.end())
            place = *move->second + place.substr(path.size());
        return move != moves.end();
    };
    if (followMove(place))
        return;
    if (own && own->change == ChangeEntry::Change::removed) {
        end = End::removed;
        return;
    }
    anyFolderAbove(place, [&](std::string_view folder) {
        if (followMove(folder))
            return true;
        const ChangeEntry* const change = ChangeSetBuilder::find(folder, entries);
        if (change && change->isUnit)
            end = End::folderWent;
        return end != End::open;
    });
}

/// Follows the trails through the sets after the backup with this key, as far as these follow one another.
void followAll(std::vector<Trail>& trails, std::int64_t reached, const SetsByNewer& sets, ChangeIndexStore& store)
{
    const auto isOpen = [](const Trail& trail) { return trail.end == Trail::End::open; };
    for (auto set = sets.upper_bound(reached); set != sets.end() && std::ranges::any_of(trails, isOpen); ++set) {
        if (set->second.olderKey != reached || set->second.status != Status::complete)
            break;
        reached = set->first;
        const std::vector<ChangeEntry> entries = store.checkedEntries(*set->second.id);
        PathMap<const std::string*> moves;
        for (const ChangeEntry& entry : entries) {
            if (entry.movedFrom)
                moves.emplace(*entry.movedFrom, &entry.path);
        }
        for (Trail& trail : trails) {
            if (isOpen(trail))
                trail.follow(entries, moves);
        }
    }
}

} // namespace

void IndexUpdate::mergeOverThinned(const Pair& pair)
{
    const std::int64_t olderKey = *pair.older.indexKey();
    const std::int64_t newerKey = *pair.newer.indexKey();
    const auto last = sets_.find(newerKey);
    if (last == sets_.end() || last->second.olderKey == olderKey)
        return;
    std::vector<ChangeSetRecord> chain{last->second};
    while (chain.back().olderKey > olderKey) {
        const auto next = sets_.find(chain.back().olderKey);
        if (next == sets_.end() || next->first >= chain.back().newerKey)
            break;
        chain.push_back(next->second);
    }
    std::ranges::reverse(chain);
    if (chain.front().olderKey != olderKey || !canSplit(chain, pair.older, holesFor(pair)))
        return;

    Entries entries = indexer_.store->checkedEntries(*chain.front().id);
    for (std::size_t piece = 1; piece < chain.size(); ++piece)
        entries = ChangeSetBuilder::mergeEntries(entries, indexer_.store->checkedEntries(*chain[piece].id));
    dropLost(entries, pair);
    checkRemovals(entries, pair);

    ChangeSetRecord merged = ChangeSetRecord::between(scope_, pair.older, pair.newer);
    merged.lowerID = chain.front().lowerID;
    merged.upperID = chain.back().upperID;
    const bool isExact = std::ranges::all_of(
        chain, [](const ChangeSetRecord& set) { return set.boundary == ChangeSetRecord::Boundary::exact; });
    merged.boundary = isExact ? ChangeSetRecord::Boundary::exact : ChangeSetRecord::Boundary::estimated;
    merged.method = mergedMethod(chain);
    merged.status = Status::complete;
    merged.rescan = mergedRescan(chain);
    merged.builtAt = indexer_.now();
    merged.note = mergedNote(chain);
    sets_[newerKey] = write(merged, entries);
}

/// Merged entries assume that a folder took along what had been moved into it, since sets of earlier versions don't
/// tell what left it afterwards. An item that was lost there is not told as moved, which would hide the loss. Nor is
/// one that was filed from elsewhere and went later on with its whole folder, because the sets tell of that folder
/// alone.
void IndexUpdate::dropLost(Entries& entries, const Pair& pair)
{
    const auto isAssumed = [](const ChangeEntry& entry) {
        return entry.movedFrom && entry.newerBasis == StateBasis::assumed;
    };
    std::vector<std::string> paths, origins;
    for (const ChangeEntry& entry : entries) {
        if (isAssumed(entry)) {
            paths.push_back(entry.path);
            origins.push_back(*entry.movedFrom);
        }
    }
    if (paths.empty())
        return;
    BackupContents* const contents = indexer_.builder.backupContents.get();
    if (contents) {
        contents->prefetch(origins, pair.older);
        contents->prefetch(paths, pair.newer);
    }
    const auto stateIn = [&](const BackupPoint& backup, const std::string& path) {
        return contents ? contents->state(path, backup) : std::nullopt;
    };
    const auto isLive = [this](const std::string& path) { return !!indexer_.builder.fs->stat(path); };

    const PathSet movedFolders = ChangeSetBuilder::movedFolders(entries);
    const auto wasMoved = [&](std::string_view folder) { return movedFolders.contains(folder); };
    PathSet lost;
    std::vector<Trail> trails;
    for (std::size_t index = 0; index < paths.size(); ++index) {
        const std::string& path = paths[index];
        const std::optional<ItemState> state = stateIn(pair.newer, path);
        if (state == ItemState::absent || stateIn(pair.older, origins[index]) == ItemState::absent)
            lost.insert(path);
        else if ((!state || !isLive(path)) && !anyFolderAbove(origins[index], wasMoved))
            trails.push_back({&path, path, state.has_value()});
    }

    followAll(trails, *pair.newer.indexKey(), sets_, *indexer_.store);
    for (const Trail& trail : trails) {
        const bool isUntold =
            trail.end == Trail::End::folderWent || (trail.end == Trail::End::open && !trail.isInBackup);
        if (trail.end == Trail::End::cameLater || (isUntold && !isLive(trail.place)))
            lost.insert(*trail.path);
    }
    std::erase_if(entries, [&](const ChangeEntry& entry) { return isAssumed(entry) && lost.contains(entry.path); });
}

/// What was removed from a moved folder may have come to it only after the older backup, or may have been restored to
/// it before the newer one: the folder's entries stand for both. A removal that the backups can't confirm stays as it
/// is.
void IndexUpdate::checkRemovals(Entries& entries, const Pair& pair)
{
    BackupContents* const contents = indexer_.builder.backupContents.get();
    FolderMoves moves;
    for (const ChangeEntry& entry : entries) {
        if (entry.isDirectory && entry.movedFrom)
            moves.add(*entry.movedFrom, entry.path, 1);
    }
    if (!contents || moves.isEmpty())
        return;
    std::vector<std::pair<ChangeEntry*, std::string>> removals; // with their places in the newer backup
    std::vector<std::string> olderPaths, newerPaths;
    for (ChangeEntry& entry : entries) {
        if (entry.change != ChangeEntry::Change::removed)
            continue;
        std::string place = moves.lastPath(entry.path, 0);
        if (place == entry.path)
            continue;
        olderPaths.push_back(entry.path);
        newerPaths.insert(newerPaths.end(), {entry.path, place}); // another folder may have the moved one's old path
        removals.emplace_back(&entry, std::move(place));
    }
    if (removals.empty())
        return;
    contents->prefetch(olderPaths, pair.older);
    contents->prefetch(newerPaths, pair.newer);

    PathSet untrue;
    for (const auto& [removal, place] : removals) {
        const std::optional<ItemState> older = contents->state(removal->path, pair.older);
        const std::optional<ItemState> now = contents->state(place, pair.newer);
        const ChangeEntry* const there = ChangeSetBuilder::find(place, entries);
        // A new folder in the place of a deleted one needn't hold what that did.
        const bool isDocument = now == ItemState::file || isPackageExtension(platform::paths::lastComponent(place));
        const bool isBack = there && there->movedFrom ? there->movedFrom == removal->path : isDocument;
        if (older == ItemState::absent) {
            untrue.insert(removal->path);
        } else if (isPresent(now)) {
            if (isBack)
                untrue.insert({removal->path, place}); // the moved folder stands for it
        } else if (older && now) {
            *removal = ChangeEntry(removal->path, removal->change, removal->isDirectory, removal->isUnit, older,
                contents->state(removal->path, pair.newer), StateBasis::backup, StateBasis::backup, true,
                removal->evidence);
        }
    }
    std::erase_if(entries, [&](const ChangeEntry& entry) { return untrue.contains(entry.path); });
}

} // namespace corvane
