/*
 * Turns the events between two backups into a list of what was added, removed or modified below a
 * scope, sorted by path. `build` gathers candidate paths, has their states on both sides found,
 * classifies each pair of states and makes an entry of it. The entries then go through passes that
 * build on one another: exclusions, moves, what a moved folder took along, and last what lies
 * inside folders that stand as one entry. The passes look candidates up by an entry's path without
 * checking for null, so an entry must stem from a candidate. They also rely on the order by path,
 * which each pass has to keep.
 */
#include "Sources/Indexer/ChangeSetBuilder.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Indexer/CandidateStates.h"
#include "Sources/Indexer/ChangeCandidates.h"
#include "Sources/Indexer/FolderRenames.h"

#include <algorithm>
#include <set>
#include <unordered_map>

namespace corvane {

using Change = ChangeEntry::Change;
using Evidence = ChangeEntry::Evidence;
using Kind = ChangeEvent::Kind;

namespace {

// An empty result means that the state is unknown, which is not the same as an item known to be
// absent.
std::optional<ItemState> stateOf(const std::optional<ChangeCandidate::State>& known)
{
    return known ? std::optional(known->state) : std::nullopt;
}

std::optional<StateBasis> basisOf(const std::optional<ChangeCandidate::State>& known)
{
    return known ? std::optional(known->basis) : std::nullopt;
}

/// A path may have been a folder for a while: what it is now, or was last, decides.
bool isFolder(const ChangeCandidate& candidate)
{
    const std::optional<ItemState> newer = stateOf(candidate.newer);
    // A folder in the older backup that is absent now still counts as a folder, while one that
    // gave way to a file does not.
    const std::optional<ItemState> known = isPresent(newer) ? newer : stateOf(candidate.older);
    // Where neither side is known to hold the item, only the directory flag of its events is left
    // to go by.
    return isPresent(known) ? known == ItemState::directory : candidate.isDirectory();
}

// Returns nothing for a folder that is merely still there, since changes to its contents have
// entries of their own.
std::optional<ChangeEntry> entryOf(const ChangeCandidate& candidate, Change change)
{
    const std::optional<ItemState> older = stateOf(candidate.older);
    const std::optional<ItemState> newer = stateOf(candidate.newer);
    const bool isDirectory = isFolder(candidate);
    const bool changesType = isPresent(older) && isPresent(newer) && older != newer;
    const bool staysFolder = isDirectory && !changesType && (change == Change::modified || change == Change::metadata);
    // With an unknown older state and a creation among the events, the folder may not have existed
    // in the older backup, so its entry must not be dropped.
    const bool mayBeNew = !older && containsAny(candidate.kinds, Kind::created);
    if (staysFolder && !candidate.isReplacedFolder() && !mayBeNew)
        return std::nullopt;
    Evidence evidence = candidate.evidence;
    if (changesType || staysFolder) {
        change = Change::modified;
        evidence |= Evidence::wholeItem; // what is known of its contents stays listed beside it
    }
    ChangeEntry entry(candidate.path, change, isDirectory, isDirectory || changesType, older, newer,
        basisOf(candidate.older), basisOf(candidate.newer));
    // A nearby boundary can only take certainty away; an entry that the constructor made uncertain
    // stays so.
    entry.certain = entry.certain && !containsAny(evidence, Evidence::nearBoundary);
    entry.evidence = evidence;
    return entry;
}

bool isRenamed(const ChangeEntry& entry, Change change)
{
    return entry.change == change && containsAny(entry.evidence, Evidence::rename);
}

/// A removed path under which a program wrote a document before it gave it its name.
bool isTemporarySource(const ChangeEntry& entry, const ChangeCandidate& candidate)
{
    return !entry.olderState && candidate.wasCreated() && candidate.renameRecords == 1 &&
           ChangeSetBuilder::isTemporaryName(entry.path);
}

// Pairs removed entries with added ones by file ID. This takes two passes over the list, because
// the old path may sort after the new one.
void findMoves(std::vector<ChangeEntry>& entries, const ChangeCandidates& candidates)
{
    std::unordered_map<std::uint64_t, const ChangeCandidate*> sources; // the earliest place of each item
    for (const ChangeEntry& entry : entries) {
        if (!isRenamed(entry, Change::removed))
            continue;
        const ChangeCandidate* candidate = candidates.find(entry.path);
        // The comparison of event IDs below reads `lastRename`, so a candidate without one must
        // not get into the map.
        if (!candidate->fileID || !candidate->lastRename || isTemporarySource(entry, *candidate))
            continue;
        // Of several removed paths with one file ID, the one that was left first wins: with last
        // renames at events 10 and 20, the path with 10 is kept. A newly inserted candidate is
        // compared with itself, which changes nothing.
        const ChangeCandidate*& source = sources.try_emplace(*candidate->fileID, candidate).first->second;
        if (candidate->lastRename->eventID < source->lastRename->eventID)
            source = candidate;
    }
    if (sources.empty())
        return;
    PathMap<std::string> movedFolders; // to their old paths
    for (ChangeEntry& entry : entries) {
        if (!isRenamed(entry, Change::added))
            continue;
        const ChangeCandidate& candidate = *candidates.find(entry.path);
        const auto sourceOf = [&](std::optional<std::uint64_t> fileID) {
            return fileID ? sources.find(*fileID) : sources.end();
        };
        auto source = sourceOf(candidate.fileID);
        // Saving a document gives its name to a new file.
        if (source == sources.end() && !containsAny(candidate.kinds, Kind::removed))
            source = sourceOf(candidate.firstMovedID);
        // Whether the item merely came with a folder above it. If /a became /b, then /b/x with the
        // source /a/x matches "/a" + "/x" and gets no origin of its own; with the source /c/x it
        // does. A folder sorts before its contents, so its move is already recorded here.
        const auto cameAlong = [&](std::string_view folder) {
            const auto moved = movedFolders.find(folder);
            return moved != movedFolders.end() &&
                   source->second->path == moved->second + entry.path.substr(folder.size());
        };
        // The order of the conditions matters: `cameAlong` reads `source`, which must not be the
        // end iterator by then.
        if (source == sources.end() || anyFolderAbove(entry.path, cameAlong))
            continue;
        entry.movedFrom = source->second->path;
        if (entry.isDirectory)
            movedFolders.emplace(entry.path, *entry.movedFrom);
    }
}

/// A folder that was moved took its contents along, apart from what left it by itself.
void dropTakenAlong(std::vector<ChangeEntry>& entries, const ChangeCandidates& candidates, FileSystemProbe& files)
{
    // Collected before the erasing starts, since that shifts the entries the set is made from.
    const PathSet movedFolders = ChangeSetBuilder::movedFolders(entries);
    const auto wasMoved = [&](std::string_view folder) { return movedFolders.contains(folder); };
    std::erase_if(entries, [&](const ChangeEntry& entry) {
        if (movedFolders.empty() || entry.change != Change::removed || !anyFolderAbove(entry.path, wasMoved))
            return false;
        const auto left = candidates.leftMovedFolder.find(entry.path);
        // Not known to have left by itself, so the item went with the folder and its removal is no
        // change of its own.
        if (left == candidates.leftMovedFolder.end())
            return true;
        // If /a became /b, the removed /a/x is looked for at /b/x. Is it present there, the entry
        // goes. A candidate whose newer state is unknown counts as not present, so the entry
        // stays; the live file system is asked only where there is no candidate.
        const ChangeCandidate* const now = candidates.find(left->second);
        return now ? isPresent(stateOf(now->newer)) : !!files.stat(left->second); // restored there, or saved again
    });
}

bool isSeenInOlderBackup(const ChangeCandidate& candidate)
{
    return isPresent(stateOf(candidate.older)) && isObserved(candidate.older->basis);
}

/// A backup reports an item that it no longer takes as removed. Nothing else leaves an item in its place after an event
/// that tells only of its removal.
bool isReportedAsLeftOut(const ChangeCandidate& candidate, const SetWindow& window)
{
    // The last folder check is needed because a folder's contents move without events: after a
    // change above, the item now in place may be a different one from the one whose removal was
    // reported.
    const EventTimeline::Event* const last = candidate.last;
    return last && containsAny(last->kind, Kind::removed) && !containsAny(last->kind, Kind::created | Kind::renamed) &&
           (candidate.isLeftOut ||
               (isPresent(stateOf(candidate.newer)) && candidate.newer->basis == StateBasis::live)) &&
           !window.timeline.folderAboveChanged(candidate.path, last->eventID, window.upper);
}

/// An excluded item that the older backup holds and the newer one lacks has left the backups, though it may still be on
/// the computer. Where the backups can't be looked into, the backup's own report decides.
std::vector<ChangeEntry> departures(
    const std::vector<const ChangeCandidate*>& excluded, BackupContents* contents, const SetWindow& window)
{
    std::vector<std::string> paths;
    for (const ChangeCandidate* candidate : excluded)
        paths.push_back(candidate->path);
    if (contents && !paths.empty())
        contents->prefetch(paths, window.newer);
    std::vector<ChangeEntry> entries;
    for (const ChangeCandidate* candidate : excluded) {
        const std::optional<ItemState> state = contents ? contents->state(candidate->path, window.newer) : std::nullopt;
        // A backup that holds the item settles the matter against a departure. An unknown state,
        // or an absence without an observed older state, leaves the decision to the reported
        // removal.
        const bool isSeenToLeave = state == ItemState::absent && isSeenInOlderBackup(*candidate);
        if (!isSeenToLeave && (isPresent(state) || !isReportedAsLeftOut(*candidate, window)))
            continue;
        // Works on a copy, since the candidate itself must keep its states for the later passes.
        ChangeCandidate departed = *candidate;
        departed.newer = ChangeCandidate::State{ItemState::absent, state ? StateBasis::backup : StateBasis::flags};
        // The value is there: `entryOf` returns nothing only for modified or metadata changes,
        // never for a removal.
        entries.push_back(entryOf(departed, Change::removed).value());
    }
    return entries;
}

/// Returns the number of entries that were dropped.
std::int64_t dropExcluded(std::vector<ChangeEntry>& entries, const ChangeCandidates& candidates,
    const ChangeSetBuilder& builder, const SetWindow& window)
{
    if (!builder.exclusions)
        return 0;
    std::set<std::string> paths;
    for (const ChangeEntry& entry : entries)
        paths.insert(paths.end(), entry.path);
    std::vector<const ChangeCandidate*> leaving;
    for (const ChangeCandidate& candidate : candidates.list) {
        // Candidates are considered apart from the entries, because an excluded item that is still
        // on the computer may have been classified as unchanged or modified rather than removed.
        const bool mayHaveLeft = isSeenInOlderBackup(candidate) ||
                                 (isPresent(stateOf(candidate.older)) && isReportedAsLeftOut(candidate, window));
        if (containsAny(candidate.kinds, Kind::removed) && mayHaveLeft) {
            leaving.push_back(&candidate);
            paths.insert(candidate.path); // a folder that is still there has no entry
        }
    }
    const std::set<std::string> excluded = paths.empty() ? paths : builder.exclusions->excludedPaths(paths);
    if (excluded.empty())
        return 0;
    const PathSet roots(excluded.begin(), excluded.end());
    // An item counts as excluded as soon as a folder above it is.
    const auto isExcluded = [&](const std::string& path) {
        return roots.contains(path) ||
               anyFolderAbove(path, [&](std::string_view folder) { return roots.contains(folder); });
    };
    std::erase_if(leaving, [&](const ChangeCandidate* candidate) { return !isExcluded(candidate->path); });
    std::vector<ChangeEntry> departed = departures(leaving, builder.backupContents.get(), window);

    std::int64_t dropped = 0;
    // Excluded entries all go, even those that return as departures; only the ones without a
    // replacement are counted. With three excluded entries of which one departed, two are counted.
    // The binary search works because departures keep the order of the candidates.
    std::erase_if(entries, [&](const ChangeEntry& entry) {
        if (!isExcluded(entry.path))
            return false;
        dropped += !std::ranges::binary_search(departed, entry.path, {}, &ChangeEntry::path);
        return true;
    });
    const auto added = entries.insert(entries.end(), departed.begin(), departed.end());
    // Appending broke the order by path, which the later passes need, so the two sorted runs are
    // merged.
    std::ranges::inplace_merge(entries, added, {}, &ChangeEntry::path);
    return dropped;
}

} // namespace

std::optional<std::string> ChangeSetBuilder::Result::summary() const
{
    // Counts of zero are left out: 3 transient, 0 excluded and 1 raced give "3 transient dropped,
    // 1 changed while indexing".
    std::vector<std::string> phrases;
    const auto say = [&](std::int64_t count, std::string_view what) {
        if (count > 0)
            phrases.push_back(platform::concat(count, what));
    };
    say(transient, " transient dropped");
    say(excluded, " excluded dropped");
    say(raced, " changed while indexing");
    return phrases.empty() ? std::nullopt : std::optional(platform::join(phrases, ", "));
}

bool ChangeSetBuilder::isTemporaryName(const std::string& path)
{
    // Looks at the last component alone and ignores case, so "Report.TMP" matches. Any name with a
    // leading dot matches too, which is why `isTemporarySource` asks for more than the name.
    const std::string lower = platform::lowercased(platform::paths::lastComponent(path));
    const auto has = [&](std::string_view part) { return lower.find(part) != std::string::npos; };
    return lower.starts_with('.') || lower.starts_with('~') || lower.ends_with('~') || has(".sb-") ||
           lower.ends_with(".tmp") || lower.ends_with(".temp") || has(".tmp.") || has("being saved");
}

ChangeSetBuilder::Result ChangeSetBuilder::build(const std::string& scope, const BackupPoint& older,
    const BackupPoint& newer, const EventTimeline& timeline, const KnownStates& known, bool newerIsNewest,
    const CatchUpSource& catchUp) const
{
    const SetWindow window(scope, older, newer, timeline);
    ChangeCandidates candidates = ChangeCandidates::collect(*this, window, newerIsNewest);
    CandidateStates states(*this, window, known, candidates);
    states.find();

    Result result;
    result.rescan = candidates.rescan;
    // Asked only after the states were looked up, so that events from during the lookup are
    // included.
    if (catchUp) {
        std::optional<std::vector<ChangeEvent>> meanwhile = catchUp();
        if (meanwhile) {
            // Events up to the head are in the timeline already, and those outside the scope don't
            // concern this set.
            std::erase_if(*meanwhile, [&](const ChangeEvent& event) {
                return event.eventID <= timeline.head() || !JournalPath::isDescendant(event.path, scope);
            });
        }
        // Missing events are passed on as an empty optional, distinct from an empty list, so this
        // has to come before the list is moved into the result.
        result.raced = states.dropRaced(meanwhile);
        result.caughtUp = std::move(meanwhile).value_or(std::vector<ChangeEvent>());
    }
    matchFolderRenames(window, candidates);

    // Gathered in a pass of its own, so that the set is complete before any path is checked
    // against it.
    PathSet leftOut;
    for (const ChangeCandidate& candidate : candidates.list) {
        if (candidate.isLeftOut)
            leftOut.insert(candidate.path);
    }
    const auto isLeftOut = [&](std::string_view folder) { return leftOut.contains(folder); };
    for (const ChangeCandidate& candidate : candidates.list) {
        // A backup that lacks a folder lacks all that lies in it, whatever the events say.
        if (!leftOut.empty() && !candidate.isNewerFromBackup && anyFolderAbove(candidate.path, isLeftOut)) {
            // A newer state that was read from the backup itself takes precedence and is not
            // skipped here.
            ++result.excluded;
            continue;
        }
        const auto classified = classifyChange(
            stateOf(candidate.older), stateOf(candidate.newer), candidate.kinds, candidate.isOnlyListed());
        // Neither backup has the item. A folder for which `entryOf` returns nothing is not counted
        // at all.
        if (!classified)
            ++(candidate.isLeftOut ? result.excluded : result.transient);
        else if (std::optional<ChangeEntry> entry = entryOf(candidate, classified->change))
            result.entries.push_back(std::move(*entry));
    }
    result.excluded += dropExcluded(result.entries, candidates, *this, window);
    // Runs after the exclusions, so that a dropped path is not given as an item's origin, and
    // before the next step, which needs to know the moved folders.
    findMoves(result.entries, candidates);
    dropTakenAlong(result.entries, candidates, *fs);
    result.entries = dropInsideUnits(std::move(result.entries));
    return result;
}

} // namespace corvane
