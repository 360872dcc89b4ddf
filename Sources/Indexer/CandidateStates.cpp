/*
 * Fills in what each candidate was in the older and in the newer backup, trying the sources in
 * turn. The order of the passes in find() matters: live states come first, since findNewerStates()
 * asks only for what they leave open, and findLeftOut() comes last, since it checks live states
 * against the backup. Lookups in a backup are announced through prefetch(), which cuts them to a
 * batch limit by priority. dropRaced() belongs after find(), as it relies on the marks and the
 * prefetch count left there.
 */
#include "Sources/Indexer/CandidateStates.h"

#include "Sources/Indexer/StateInference.h"

#include <algorithm>
#include <tuple>

namespace corvane {

using Kind = ChangeEvent::Kind;

void CandidateStates::find()
{
    findLiveStates();
    findOlderStates();
    findNewerStates();
    findLeftOut();
}

/// An item that has not changed since the newer backup is still what it was there.
void CandidateStates::findLiveStates()
{
    for (ChangeCandidate& candidate : candidates_.list) {
        // An event inside the newer bracket may lie on either side of the backup, and one after
        // the window means that the item may differ from its copy by now. In both cases the live
        // state proves nothing.
        if (candidate.inNewerBracket || window_.timeline.changedAfter(candidate.path, window_.upper))
            continue;
        // Items found by listing folders bring their stat along and are not looked up again.
        if (!candidate.stat) {
            const FileLookup lookup = builder_.fs->lookup(candidate.path);
            // Only a definite miss counts as absent. If the lookup fails in another way, there is
            // no stat and the state stays open for findNewerStates().
            if (lookup.kind() == FileLookup::Kind::missing)
                candidate.newer = State{ItemState::absent, StateBasis::live};
            candidate.stat = lookup.stat();
        }
        if (!candidate.stat)
            continue;
        // The contents of a dataless file are not on this disk, so the item counts as absent, with
        // a basis of its own that tells it from a missing one.
        candidate.newer = candidate.stat->isDatalessFile() ? State{ItemState::absent, StateBasis::placeholder}
                                                           : State{candidate.stat->state, StateBasis::live};
    }
}

void CandidateStates::findOlderStates()
{
    // The pointers lead into `candidates_.list`, so nothing may add to it or sort it while they
    // are in use.
    Candidates unknown;
    for (ChangeCandidate& candidate : candidates_.list) {
        if (candidate.inOlderBracket)
            continue;
        if (const std::optional<ItemState> state = known_.state(candidate.path))
            candidate.older = State{*state, StateBasis::memory};
        else
            unknown.push_back(&candidate);
    }
    // prefetch() works on a copy of the vector. The loop below still asks for every unknown
    // candidate, including those beyond the limit.
    prefetch(unknown, window_.older, builder_.contentsBatchLimit, &CandidateStates::olderPriority);
    for (ChangeCandidate* candidate : unknown) {
        candidate->older = olderFromBackup(*candidate);
        if (candidate->older)
            continue;
        if (const std::optional<ItemState> state = olderFromEvents(*candidate))
            candidate->older = State{*state, StateBasis::flags};
    }
    for (ChangeCandidate& candidate : candidates_.list) { // folders come before what they hold
        if (candidate.older)
            continue;
        // Candidates in the older bracket, which the first loop skipped, get here too. Their state
        // can only be a guess.
        if (const std::optional<ItemState> state = olderByGuess(candidate))
            candidate.older = State{*state, StateBasis::assumed};
    }
}

void CandidateStates::findNewerStates()
{
    Candidates unknown;
    for (ChangeCandidate& candidate : candidates_.list) {
        if (!candidate.inNewerBracket && !candidate.newer)
            unknown.push_back(&candidate);
    }
    // The number is kept because dropRaced() may use only what remains of the same limit.
    newerPrefetched_ = prefetch(unknown, window_.newer, builder_.contentsBatchLimit, &CandidateStates::newerPriority);
    for (ChangeCandidate* candidate : unknown) {
        candidate->newer = newerFromBackup(*candidate);
        // Set before the events are asked, so it is true only for an answer from the backup
        // itself.
        candidate->isNewerFromBackup = candidate->newer.has_value();
        if (!candidate->newer)
            candidate->newer = newerFromEvents(*candidate);
    }
}

void CandidateStates::findLeftOut()
{
    Candidates assumed;
    for (ChangeCandidate& candidate : candidates_.list) {
        if (candidate.newer && candidate.newer->state != ItemState::absent &&
            candidate.newer->basis == StateBasis::live)
            assumed.push_back(&candidate);
    }
    prefetch(assumed, window_.newer, builder_.contentsBatchLimit, &CandidateStates::leftOutPriority);
    for (ChangeCandidate* candidate : assumed) {
        const std::optional<State> held = newerFromBackup(*candidate);
        // An answer from the backup decides. Without one, a readable item is believed to be in the
        // backup, and an unreadable one is taken as left out of it.
        if (held ? held->state != ItemState::absent : builder_.fs->isReadable(candidate->path))
            continue;
        candidate->newer = held.value_or(State{ItemState::absent, StateBasis::live});
        candidate->isNewerFromBackup = held.has_value();
        candidate->isLeftOut = true;
    }
}

std::int64_t CandidateStates::dropRaced(const std::optional<std::vector<ChangeEvent>>& meanwhile)
{
    PathSet changed;
    PathSet trees;
    // No value means that events may be missing, so all live states are dropped. An empty list
    // means that nothing happened, and all of them stay.
    if (meanwhile) {
        for (const ChangeEvent& event : *meanwhile) {
            changed.insert(event.path);
            // A structural change of a folder may have put other items at the paths below it, so
            // these count as changed without events of their own.
            if (isStructuralChange(event.kind))
                trees.insert(event.path);
        }
        if (changed.empty())
            return 0;
    }
    const auto hasChanged = [&](const std::string& path) {
        return !meanwhile || changed.contains(path) ||
               anyFolderAbove(path, [&](std::string_view folder) { return trees.contains(folder); });
    };

    Candidates raced;
    for (ChangeCandidate& candidate : candidates_.list) {
        // States from the backup or from event flags don't depend on what the disk holds now. The
        // check of isNewerFromBackup is needed because a backup's answer can have the basis
        // `placeholder` as well.
        const bool isLive =
            candidate.newer && !candidate.isNewerFromBackup &&
            (candidate.newer->basis == StateBasis::live || candidate.newer->basis == StateBasis::placeholder);
        if (isLive && hasChanged(candidate.path)) {
            candidate.newer.reset();
            candidate.isLeftOut = false;
            raced.push_back(&candidate);
        }
    }
    // With a limit of 500 and 480 paths prefetched by findNewerStates(), 20 are left here. If none
    // are left, the backup isn't asked, and the raced items remain without a newer state.
    const std::int64_t left = builder_.contentsBatchLimit - newerPrefetched_;
    if (!raced.empty() && left > 0) {
        prefetch(raced, window_.newer, left, nullptr);
        for (ChangeCandidate* candidate : raced)
            candidate->newer = newerFromBackup(*candidate);
    }
    return static_cast<std::int64_t>(raced.size());
}

// Without a `priority`, the first candidates in the given order are taken. The result counts the
// paths that were handed on, not those that the backup could answer.
std::int64_t CandidateStates::prefetch(Candidates candidates, const BackupPoint& backup, std::int64_t limit,
    int (CandidateStates::*priority)(ChangeCandidate&))
{
    if (!builder_.backupContents || candidates.empty())
        return 0;
    if (const auto most = static_cast<std::size_t>(std::max<std::int64_t>(limit, 0)); candidates.size() > most) {
        if (priority) {
            // Ranks are worked out once per candidate, before sorting, because a priority function
            // may have to ask the file system. Low ranks go first and ties keep their order: for
            // ranks 1, 0, 2, 0 and a limit of 2, the second and the fourth are kept.
            std::vector<std::pair<int, ChangeCandidate*>> ranked;
            for (ChangeCandidate* candidate : candidates)
                ranked.emplace_back((this->*priority)(*candidate), candidate);
            std::ranges::stable_sort(ranked, {}, &std::pair<int, ChangeCandidate*>::first);
            std::ranges::transform(ranked, candidates.begin(), &std::pair<int, ChangeCandidate*>::second);
        }
        candidates.resize(most);
    }
    std::vector<std::string> paths;
    paths.reserve(candidates.size());
    for (const ChangeCandidate* candidate : candidates)
        paths.push_back(candidate->path);
    // The ranks have done their work with the cut, so the paths can go back to path order.
    std::ranges::sort(paths);
    builder_.backupContents->prefetch(paths, backup);
    return static_cast<std::int64_t>(paths.size());
}

/// First those that nothing else tells of, then those that are least likely to be what their events say.
int CandidateStates::olderPriority(ChangeCandidate& candidate)
{
    // An item that was only listed has no events to tell of it either, but olderByGuess() takes it
    // for a file, so it need not go first.
    if (!candidate.isOnlyListed() && !olderFromEvents(candidate))
        return 0;
    if (containsAny(candidate.kinds, Kind::created | Kind::renamed))
        return 1;
    if (containsAny(candidate.kinds, Kind::modified | Kind::removed))
        return 2;
    return isPlaceholderNow(candidate) ? 1 : 2;
}

// Where events give an answer, the backup is only the better source; where they don't, it is the
// last one left.
int CandidateStates::newerPriority(ChangeCandidate& candidate) { return newerFromEvents(candidate) ? 1 : 0; }

int CandidateStates::leftOutPriority(ChangeCandidate& candidate)
{
    // Unreadable items go first: if the backup says nothing of them, findLeftOut() marks them as
    // left out.
    return builder_.fs->isReadable(candidate.path) ? 1 : 0;
}

std::optional<ChangeCandidate::State> CandidateStates::olderFromBackup(const ChangeCandidate& candidate) const
{
    if (!builder_.backupContents)
        return std::nullopt;
    const std::optional<ItemState> state = builder_.backupContents->state(candidate.path, window_.older);
    return state ? std::optional(State{*state, StateBasis::backup}) : std::nullopt;
}

std::optional<ChangeCandidate::State> CandidateStates::newerFromBackup(const ChangeCandidate& candidate) const
{
    if (!builder_.backupContents)
        return std::nullopt;
    const std::optional<ItemState> state = builder_.backupContents->state(candidate.path, window_.newer);
    if (!state)
        return std::nullopt;
    // The backup reports a placeholder as absent, so a second question is needed to tell it from
    // an item that was not there.
    const bool isPlaceholder =
        state == ItemState::absent && builder_.backupContents->isPlaceholder(candidate.path, window_.newer);
    return State{*state, isPlaceholder ? StateBasis::placeholder : StateBasis::backup};
}

std::optional<ItemState> CandidateStates::olderFromEvents(const ChangeCandidate& candidate) const
{
    // The first event tells what was at the path just before it. That holds back to the older
    // backup only if no folder above was changed in between.
    if (!candidate.first || folderAboveChangedBefore(candidate))
        return std::nullopt;
    return StateInference::olderState(candidate.first->kind);
}

/// Whether the item's folder may have been another one before the first event.
bool CandidateStates::folderAboveChangedBefore(const ChangeCandidate& candidate) const
{
    const EventTimeline::Event* const first = candidate.first;
    if (first && window_.timeline.path(first->path) != candidate.path)
        return false; // the item was followed there through its folder's moves
    // An item without events is checked over the whole window, others only up to their first
    // event.
    return window_.timeline.folderAboveChanged(candidate.path, window_.lower, first ? first->eventID : window_.upper);
}

/// A rename's old path was taken. Its new path was free, unless a document seems to have been replaced there.
std::optional<ItemState> CandidateStates::olderByGuess(const ChangeCandidate& candidate) const
{
    // A listed file was written between the backups, but no event tells of its creation. It is
    // therefore assumed to have existed before.
    if (candidate.isOnlyListed())
        return ItemState::file;
    const EventTimeline& timeline = window_.timeline;
    const EventTimeline::Event* const first = candidate.first;
    if (folderAboveChangedBefore(candidate)) {
        // The list is sorted by path, so the loop in findOlderStates() has already dealt with the
        // folders above this item. Whatever lies in a folder that was absent was absent too.
        const auto isNew = [&](std::string_view path) {
            const ChangeCandidate* const folder = candidates_.find(path);
            return folder && folder->older && folder->older->state == ItemState::absent;
        };
        return anyFolderAbove(candidate.path, isNew) ? std::optional(ItemState::absent) : std::nullopt;
    }
    if (!first || !containsAny(first->kind, Kind::renamed))
        return std::nullopt;
    if (const EventTimeline::Event* const source = timeline.renameSource(*first))
        return hasReplaced(candidate, *source) ? ItemState::file : ItemState::absent;
    // Here the path may be the old one of a rename. If the first event has ID 41, only events up
    // to 42 are searched for the other half, which must name this very event as its source. Then
    // something was at the path before.
    const auto next = timeline.events(first->eventID, first->eventID + 1);
    if (next.empty() || timeline.renameSource(next.front()) != first)
        return std::nullopt;
    return containsAny(first->kind, Kind::directory) ? ItemState::directory : ItemState::file;
}

bool CandidateStates::hasReplaced(const ChangeCandidate& candidate, const EventTimeline::Event& source) const
{
    const EventTimeline& timeline = window_.timeline;
    const std::string& path = timeline.path(candidate.first->path);
    const std::string& oldPath = timeline.path(source.path);
    const auto isUnfinished = [](const std::string& name) {
        return name.ends_with(".crdownload") || name.ends_with(".part"); // a download never replaces a document
    };
    if (candidate.isDirectory() || ChangeSetBuilder::isTemporaryName(path) || isUnfinished(path) ||
        isUnfinished(oldPath))
        return false;
    if (StateInference::newerState(candidate.last->kind) == ItemState::absent)
        return true; // rather a deletion too many than one that nobody is told of
    // In a swap, the former item leaves after the new one has arrived. The path's next event is
    // then a rename that has no source here and carries another file ID than the arrival.
    const EventTimeline::Event* const next = timeline.firstEvent(path, candidate.first->eventID);
    const bool isSwap = next && containsAny(next->kind, Kind::renamed) && !timeline.renameSource(*next) &&
                        next->fileID() != source.fileID();
    // Many programs save by writing a new file beside the document and renaming it over the old
    // one, as with "Notes.txt.tmp1" and "Notes.txt". The written file must have been created in
    // this window, and its name must extend the document's or look temporary.
    const ChangeCandidate* const written = candidates_.find(oldPath);
    return isSwap || (written && written->wasCreated() &&
                         (oldPath.starts_with(path + '.') || ChangeSetBuilder::isTemporaryName(oldPath)));
}

std::optional<ChangeCandidate::State> CandidateStates::newerFromEvents(ChangeCandidate& candidate)
{
    const EventTimeline& timeline = window_.timeline;
    // The first event after the window is asked before the last one in it: what the item was just
    // before that event is what it was at the newer backup.
    const EventTimeline::Event* next = timeline.firstEvent(candidate.path, window_.upper);
    if (next) {
        if (const std::optional<ItemState> state = StateInference::olderState(next->kind))
            return State{*state, StateBasis::flags};
    }
    // After a folder above has changed, the path may belong to another item than the one that the
    // last event was about.
    if (!candidate.last || timeline.folderAboveChanged(candidate.path, candidate.last->eventID, window_.upper))
        return std::nullopt;
    const std::optional<ItemState> state = StateInference::newerState(candidate.last->kind);
    if (!state)
        return std::nullopt;
    // The disk's present state says something about the time of the backup only if nothing has
    // happened since. That takes a timeline that reaches that point, no later event at the path
    // and no later change of a folder above.
    const bool isUnchanged = !next && timeline.covers(window_.upper, window_.upper) &&
                             !timeline.folderAboveChangedAfter(candidate.path, window_.upper);
    if (state == ItemState::file && isUnchanged && isPlaceholderNow(candidate))
        return State{ItemState::absent, StateBasis::placeholder};
    return State{*state, StateBasis::flags};
}

bool CandidateStates::isPlaceholderNow(ChangeCandidate& candidate)
{
    // The stat is kept in the candidate, so one that was found is not read again.
    if (!candidate.stat)
        candidate.stat = builder_.fs->stat(candidate.path);
    return candidate.stat && candidate.stat->isDatalessFile();
}

} // namespace corvane
