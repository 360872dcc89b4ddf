/*
 * Finds the documents whose last backed-up copy may soon go, by holding the change index against
 * the disk. `run` collects removed documents, drops those that still exist, adds cloud
 * placeholders, then reads histories in batches and lets `assess` judge each. The order counts:
 * `dropSurvivors` reads the removal of each candidate unchecked, so placeholders, which have none,
 * may join only after it. It also fills `folderMoves_`, which `placeOf` needs until the end of the
 * run.
 */
#include "Sources/StoreBrowser/RiskSearch.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Placeholders.h"
#include "Sources/Backups/Ports/FileSystemProbe.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/FileExtension.h"
#include "Sources/StoreBrowser/IndexHistory.h"

#include <algorithm>
#include <span>

namespace corvane {
namespace {

/// Histories are large, and other requests wait while they are read: so many are read in one transaction.
constexpr std::size_t historiesAtOnce = 50;

bool hasPackageName(const std::string& path) { return isPackageExtension(platform::paths::lastComponent(path)); }

std::optional<OldestDeletions> measureOldestDeletions(
    ChangeIndexStore& store, const std::vector<platform::Time>& backupDates, platform::Time now)
{
    std::vector<BackupSpan::Move> moves;
    try {
        moves = store.oldestBackups(now - 8 * platform::durations::day);
    } catch (const platform::DatabaseError&) {
        // Without observations there is no pace, and thinning alone is foreseen.
    }
    return OldestDeletions::measure(moves, std::ranges::min(backupDates), now);
}

} // namespace

// `isProjectFolder_` has to be declared before `folders_`, which is built from it.
RiskSearch::RiskSearch(const IndexReader& reader, const IndexCoverage& coverage, const ChangeClassifier& classifier,
    FileSystemProbe& files, const std::vector<platform::Time>& backupDates, platform::Time now)
    : reader_(reader),
      coverage_(coverage),
      classifier_(classifier),
      files_(files),
      rules_(backupDates, now, platform::Calendar::current()),
      oldestDeletions_(measureOldestDeletions(reader.store(), backupDates, now)),
      isProjectFolder_(
          [&files](const std::string& folder) { return GlanceBuilder::markerEntriesMatch(folder, files); }),
      folders_(classifier.homeDirectory(), isProjectFolder_),
      backups_(coverage)
{}

RiskSearch::Result RiskSearch::run(const std::vector<PlaceholderScan::Found>& placeholders)
{
    const platform::files::RefusingPlaceholders refusing;
    Candidates candidates = removedDocuments();
    dropSurvivors(candidates);
    addPlaceholders(candidates, placeholders);

    Result result;
    // Noted before the cut, which would hide it. With 2,300 candidates the last 300 by path are
    // erased and the result is partial; with exactly 2,000 nothing is.
    result.isPartial = candidates.size() > maxCandidates;
    if (result.isPartial)
        candidates.erase(std::next(candidates.begin(), maxCandidates), candidates.end());

    // `next` runs ahead to fill a batch while `candidate` stays at its start, so both loops walk
    // the same candidates: 120 of them give batches of 50, 50 and 20.
    for (auto next = candidates.begin(); next != candidates.end();) {
        auto candidate = next;
        std::vector<FileHistory> histories;
        reader_.atStateOf(coverage_, [&] {
            for (; next != candidates.end() && histories.size() < historiesAtOnce; ++next) {
                BlockingWork::checkCancellation();
                const std::string& path = next->first;
                histories.push_back(IndexHistory::read(reader_.store(), backups_, path, hasPackageName(path)).history);
            }
        });
        // Done after the transaction, because `assess` looks at the disk. `candidate` moves on
        // even where no risk is found, or removals would be paired with the wrong histories.
        for (FileHistory& history : histories) {
            if (std::optional<RiskItem> item = assess(std::move(history), (candidate++)->second))
                result.items.push_back(std::move(*item));
        }
    }
    return result;
}

// Whether the set's older backup is expected to go. Sets that are incomplete, have no ID or span
// further listed backups are passed over. A backup that thinning keeps counts only where
// `oldestDeletions_` has a value.
bool RiskSearch::mayLoseOlderBackup(const ChangeSetRecord& set) const
{
    if (!isComplete(set) || !set.id || !coverage_.listedKeysInside(set).empty())
        return false;
    const std::optional<ThinningRules::Fate> fate = rules_.fate(set.olderKey);
    return fate && (fate->kind == ThinningRules::Fate::Kind::thinned ||
                       (fate->kind == ThinningRules::Fate::Kind::kept && oldestDeletions_));
}

RiskSearch::Candidates RiskSearch::removedDocuments()
{
    const EntryKinds removals = std::set{ChangeEntry::Change::removed};
    Candidates candidates;
    for (const ChangeSetRecord& set : coverage_.sets()) {
        if (!mayLoseOlderBackup(set))
            continue;
        // Names are tested first: that costs no look at the disk.
        std::vector<ChangeEntry> documents;
        // Entries are only gathered here: `isOwnDocument` may look for project markers on the
        // disk, so it waits until the set is read.
        reader_.forEachEntry({&set, std::nullopt}, removals, [&](ChangeEntry&& entry) {
            const bool isOneItem = !entry.isDirectory || hasPackageName(entry.path);
            if (isOneItem && contentKind(entry.path, entry.isDirectory) == ContentKind::document)
                documents.push_back(std::move(entry));
        });
        // Sets come newest first, so a path keeps its newest removal.
        for (const ChangeEntry& entry : documents) {
            if (isOwnDocument(entry.path, entry.isDirectory))
                candidates.try_emplace(entry.path, IndexedChange::fromEntry(entry, set));
        }
    }
    return candidates;
}

/// Drops the documents that are on this computer again, or that live on under another name.
void RiskSearch::dropSurvivors(Candidates& candidates)
{
    if (candidates.empty())
        return;
    for (const auto& move : reader_.atStateOf(coverage_, [&] { return reader_.store().moves(); })) {
        // Each folder move is kept, whether or not the folder is a candidate, since documents
        // inside it are traced through it.
        if (move.isFolder)
            folderMoves_.add(move.from, move.path, static_cast<std::uint64_t>(move.newerKey));
        const auto candidate = candidates.find(move.from);
        if (candidate == candidates.end())
            continue;
        const BrowseChange& removal = candidate->second->change;
        // A move older than the removal proves nothing: for a removal in backup 40, one with key
        // 38 is ignored and one with key 40 counts. A shown new path is enough by itself; a hidden
        // one must still be on the disk.
        if (move.newerKey >= removal.backupID &&
            (!classifier_.isHidden(move.path, removal.isFolder) || !isMissing(move.path)))
            candidates.erase(candidate);
    }
    std::erase_if(candidates, [&](const auto& candidate) {
        const auto& [path, removal] = candidate;
        const std::string place = placeOf(path, *removal);
        return !isMissing(path) || (place != path && !isMissing(place));
    });
}

void RiskSearch::addPlaceholders(Candidates& candidates, const std::vector<PlaceholderScan::Found>& placeholders)
{
    constexpr std::size_t batchSize = 500; // paths looked up between two checks of the cancel flag
    std::vector<const PlaceholderScan::Found*> documents;
    for (const PlaceholderScan::Found& found : placeholders) {
        if (contentKind(found.path, found.isFolder) == ContentKind::document)
            documents.push_back(&found);
    }
    // 1,200 documents are looked up as 500, 500 and 200. A placeholder counts only if the index
    // has a history for it, and `try_emplace` leaves a removal of the same path in place.
    for (std::size_t start = 0; start < documents.size(); start += batchSize) {
        BlockingWork::checkCancellation();
        const auto batch = std::span(documents).subspan(start, std::min(batchSize, documents.size() - start));
        std::vector<std::string> paths;
        for (const PlaceholderScan::Found* found : batch)
            paths.push_back(found->path);
        const auto known = reader_.atStateOf(coverage_, [&] { return reader_.store().pathsWithHistory(paths); });
        for (const PlaceholderScan::Found* found : batch) {
            if (known.contains(found->path) && isOwnDocument(found->path, found->isFolder))
                candidates.try_emplace(found->path);
        }
    }
}

/// Shown, and part of neither a package nor a software project.
bool RiskSearch::isOwnDocument(const std::string& path, bool isFolder)
{
    BlockingWork::checkCancellation();
    const Placement placement = classifier_.placement(path, isFolder);
    // A package itself passes, as its package is its own path; an item inside one does not.
    if (placement.hidden || (placement.package && *placement.package != path))
        return false;
    // The top folder, such as Documents, is never taken for a project.
    const std::vector<std::string_view> chain = folders_.chain(path);
    return chain.empty() || std::none_of(chain.begin() + 1, chain.end(),
                                [&](std::string_view folder) { return folders_.isProject(folder); });
}

/// An item that can't be looked up is not missing.
bool RiskSearch::isMissing(const std::string& path) const
{
    BlockingWork::checkCancellation();
    return files_.lookup(path).kind() == FileLookup::Kind::missing;
}

/// Where the document would be now, had it stayed in its folder. It may have been restored there.
std::string RiskSearch::placeOf(const std::string& path, const IndexedChange& removal) const
{
    // The removal must have a backup ID, which is read unchecked. The key passed on is one below
    // it: 39 for backup 40.
    return folderMoves_.lastPath(path, static_cast<std::uint64_t>(*removal.change.backupID) - 1);
}

// Judges one history and builds its item, or gives nothing where there is no risk. The live state
// is added first, so that the judgement covers this computer as well as the backups.
std::optional<RiskItem> RiskSearch::assess(FileHistory history, const std::optional<IndexedChange>& removal)
{
    addLiveState(history, files_.lookup(history.path));
    std::optional<CopyRisk> risk = CopyRisk::assess(history, rules_, oldestDeletions_);
    if (!risk)
        return std::nullopt;
    RiskItem item = RiskItem::build(
        history, std::move(*risk), removal ? std::optional(classifier_.apply(removal->change)) : std::nullopt);
    item.place = removal ? placeOf(history.path, *removal) : history.path;
    return item;
}

} // namespace corvane
