/*
 * Turns the events between two backups into candidates, one for each path, and adds files that
 * changed without an event. collect() first notes which folders to look into, then drops paths
 * whose own item can't have changed, follows moved folders and lists the noted folders. find() is
 * a binary search, so the list has to be sorted by path whenever it is called. That is why
 * collect() sorts before the listing, which uses find(), and again after it.
 */
#include "Sources/Indexer/ChangeCandidates.h"

#include "Platform/Foundation/Paths.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Base/ParentPaths.h"
#include "Sources/Base/PathTree.h"
#include "Sources/Indexer/FolderRenames.h"

#include <algorithm>
#include <set>

namespace corvane {

using Evidence = ChangeEntry::Evidence;
using Kind = ChangeEvent::Kind;
using Rescan = ChangeSetRecord::Rescan;

namespace {

bool isIn(const std::optional<ClosedEventRange>& estimate, std::uint64_t eventID)
{
    return estimate && estimate->contains(eventID);
}

std::optional<platform::Time> contentsTime(const BackupPoint& backup)
{
    return backup.snapshotDate ? backup.snapshotDate : backup.date;
}

void add(const EventTimeline::Event& event, const SetWindow& window, ChangeCandidate& candidate)
{
    // Events must come in ascending order, as the first call sets `first` and each call moves
    // `last`. The candidate keeps pointers to the events, so the timeline has to outlive it.
    candidate.kinds |= event.kind;
    if (!candidate.first)
        candidate.first = &event;
    candidate.last = &event;
    if (containsAny(event.kind, Kind::renamed)) {
        if (!candidate.firstRename) {
            candidate.firstRename = &event;
            candidate.firstMovedID = event.fileID();
        }
        candidate.lastRename = &event;
        ++candidate.renameRecords;
    }
    // The latest known ID wins here, whereas `firstMovedID` stays with the first rename.
    if (const std::optional<std::uint64_t> fileID = event.fileID())
        candidate.fileID = fileID;
    candidate.inOlderBracket |= isIn(window.older.boundaryEstimate, event.eventID);
    candidate.inNewerBracket |= isIn(window.newer.boundaryEstimate, event.eventID);
}

/// Every path with events between the backups.
std::vector<ChangeCandidate> pathsWithEvents(const ChangeSetBuilder& builder, const SetWindow& window)
{
    // The two highest values are marks; any other value in `places` is an index into `paths`. A
    // path is thus compared with the scope and the exclusions only at its first event.
    constexpr std::uint32_t unseen = UINT32_MAX;
    constexpr std::uint32_t ignored = unseen - 1;
    std::vector<std::uint32_t> places(window.timeline.pathCount(), unseen);
    std::vector<ChangeCandidate> paths;
    for (const EventTimeline::Event& event : window.timeline.events(window.lower, window.upper)) {
        std::uint32_t& place = places[event.path];
        if (place == unseen) {
            const std::string& path = window.timeline.path(event.path);
            const bool counts = JournalPath::isDescendant(path, window.scope) && !builder.selfExclusion.covers(path);
            // The size before the append is the index that the new candidate will get.
            place = counts ? static_cast<std::uint32_t>(paths.size()) : ignored;
            if (counts)
                paths.emplace_back().path = path;
        }
        if (place != ignored)
            add(event, window, paths[place]);
    }
    return paths;
}

/// Whether the events may have changed the item itself, and not only what a folder holds. A folder's new permissions
/// may keep it out of the backup.
bool mayHaveChanged(const ChangeCandidate& path)
{
    const Kind ofItem = Kind::created | Kind::removed | Kind::renamed | Kind::metadata;
    return containsAny(path.kinds, path.isDirectory() ? ofItem : ofItem | Kind::modified);
}

bool beginsWithCreation(const ChangeCandidate& path)
{
    // Created must be the only one of the three flags. If one event says both created and removed,
    // the flags don't tell which came first, so the item may have existed before. Needs a
    // candidate with at least one event.
    return (path.first->kind & (Kind::created | Kind::removed | Kind::renamed)) == Kind::created;
}

Evidence evidenceOf(const ChangeCandidate& path)
{
    Evidence evidence = Evidence::journal;
    if (containsAny(path.kinds, Kind::renamed))
        evidence |= Evidence::rename;
    if (path.inOlderBracket || path.inNewerBracket)
        evidence |= Evidence::nearBoundary;
    return evidence;
}

/// Looks into folders for files that changed between the backups without an event.
class FolderListing {
public:
    FolderListing(const ChangeSetBuilder& builder, const SetWindow& window, ChangeCandidates& candidates)
        : builder_(builder), window_(window), candidates_(candidates), budget_(builder.rescanBudget)
    {}

    void list(const PathSet& folders, const PathSet& trees, bool newerIsNewest)
    {
        const std::optional<platform::Time> older = contentsTime(window_.older);
        const std::optional<platform::Time> newer = contentsTime(window_.newer);
        // Files are judged by their modification time, so without two times in the right order
        // there is nothing to compare, and `rescan` stays as it was.
        if (!older || !newer || *older >= *newer)
            return;
        after_ = *older;
        until_ = *newer;
        candidates_.rescan = newerIsNewest ? Rescan::current : Rescan::historical;
        // The copies into std::set give a fixed order, so a budget that runs out does so at the
        // same place for the same folders.
        for (const std::string& folder : std::set<std::string>(folders.begin(), folders.end()))
            look(folder, nullptr);
        for (const std::string& tree : std::set<std::string>(trees.begin(), trees.end()))
            lookThrough(tree);
        // Found files wait in a list of their own until now. Appending them earlier would break
        // the order that candidates_.find() needs during the listing.
        std::ranges::move(found_, std::back_inserter(candidates_.list));
    }

private:
    bool isSpent() const { return candidates_.rescan == Rescan::truncated; }

    /// Appends the folders in it to `subfolders`, if that is given.
    void look(const std::string& folder, std::vector<std::string>* subfolders)
    {
        if (isSpent())
            return;
        for (const std::string& name : builder_.fs->contentsOfDirectory(folder).value_or(std::vector<std::string>())) {
            // The budget counts names, not folders. With 2 left and three names in a folder, two
            // are looked at and the third marks the listing as truncated, which ends all further
            // calls of look().
            if (budget_ < 1) {
                candidates_.rescan = Rescan::truncated;
                break;
            }
            --budget_;
            std::string path = platform::paths::append(folder, name);
            // In a tree this shortcut would be wrong: a folder with events of its own still has to
            // be entered. Files with events are sorted out there by isNews().
            if (!subfolders && candidates_.find(path))
                continue; // its events tell of it
            const std::optional<FileStat> stat = builder_.fs->stat(path);
            const bool isFolder = stat && stat->state == ItemState::directory;
            if (isFolder && subfolders)
                subfolders->push_back(std::move(path));
            else if (stat && !isFolder && isNews(path, *stat))
                add(std::move(path), *stat);
        }
    }

    void lookThrough(const std::string& tree)
    {
        // A list of waiting folders takes the place of recursion, so a deep tree doesn't use up
        // the call stack.
        std::vector<std::string> waiting{tree};
        while (!waiting.empty() && !isSpent()) {
            const std::string folder = std::move(waiting.back());
            waiting.pop_back();
            look(folder, &waiting);
        }
    }

    bool isNews(const std::string& path, const FileStat& stat) const
    {
        // A time equal to the older backup's is out, one equal to the newer backup's is in.
        // `known_` keeps a file from being added twice when its folder is listed both by itself
        // and as part of a tree.
        return !stat.isDatalessFile() && after_ < stat.mtime && stat.mtime <= until_ && !candidates_.find(path) &&
               !known_.contains(path) && !window_.timeline.changedAfter(path, window_.upper) &&
               !builder_.selfExclusion.covers(path);
    }

    void add(std::string path, const FileStat& stat)
    {
        // Has to come before the path is moved into the candidate.
        known_.insert(path);
        ChangeCandidate& candidate = found_.emplace_back();
        candidate.path = std::move(path);
        candidate.evidence = Evidence::rescan;
        candidate.stat = stat;
    }

    const ChangeSetBuilder& builder_;
    const SetWindow& window_;
    ChangeCandidates& candidates_;
    std::int64_t budget_;
    platform::Time after_;
    platform::Time until_;
    std::vector<ChangeCandidate> found_;
    PathSet known_;
};

} // namespace

// With an estimated older position, the window starts at the low end of the estimate, so it takes
// in events that may precede the backup; add() marks them. A missing position counts as 0.
SetWindow::SetWindow(
    const std::string& scope_, const BackupPoint& older_, const BackupPoint& newer_, const EventTimeline& timeline_)
    : scope(scope_),
      older(older_),
      newer(newer_),
      timeline(timeline_),
      lower(older_.boundaryEstimate ? older_.boundaryEstimate->lower : older_.lastEventID.value_or(0)),
      upper(newer_.lastEventID.value_or(0))
{}

ChangeCandidates ChangeCandidates::collect(const ChangeSetBuilder& builder, const SetWindow& window, bool newerIsNewest)
{
    ChangeCandidates candidates{pathsWithEvents(builder, window)};
    PathSet touched;
    PathSet emptied; // folders that have lost an item that the older backup may hold
    PathSet unknownTrees;
    for (ChangeCandidate& path : candidates.list) {
        path.evidence = evidenceOf(path);
        if (containsAny(path.kinds, Kind::mustScan))
            unknownTrees.insert(path.path);
        const std::string_view folder = parentOrEmpty(path.path);
        if (!folder.empty() && !touched.contains(folder) && JournalPath::isDescendant(folder, window.scope))
            touched.emplace(folder);
        if (path.isDirectory())
            touched.insert(path.path);
        if (containsAny(path.kinds, Kind::removed | Kind::renamed) && !beginsWithCreation(path))
            emptied.emplace(folder);
    }
    // A folder that is deleted was emptied before; one that left the volume as a whole was not.
    for (ChangeCandidate& path : candidates.list) {
        path.wasMovedOut = path.isDirectory() && containsAny(path.kinds, Kind::removed) && !beginsWithCreation(path) &&
                           !emptied.contains(path.path);
    }
    // Comes after the loops above because dropped paths matter there: a folder with nothing but a
    // modification is no candidate, yet it is listed.
    std::erase_if(candidates.list, [](const ChangeCandidate& path) { return !mayHaveChanged(path); });
    sortByPath(candidates.list, &ChangeCandidate::path);
    followMovedFolders(window, candidates);
    FolderListing(builder, window, candidates).list(touched, unknownTrees, newerIsNewest);
    sortByPath(candidates.list, &ChangeCandidate::path);
    return candidates;
}

// The result points into `list` and is valid only until that is changed or sorted.
const ChangeCandidate* ChangeCandidates::find(std::string_view path) const
{
    const auto found = std::ranges::lower_bound(list, path, {}, &ChangeCandidate::path);
    return found != list.end() && found->path == path ? &*found : nullptr;
}

} // namespace corvane
