/*
 * Builds the history of one path from index entries, stored backup reads and fresh observations. A
 * reader first gathers facts for each backup: the path's own entries, those of the folders around
 * it and, for packages, changes below it. The facts then go in rising order of backups to the
 * presence timeline, which yields versions, presence and unknown backups. Own entries must be read
 * before package changes, which only fill gaps. Live state is added separately, after the history
 * exists.
 */
#include "Sources/StoreBrowser/IndexHistory.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/PresenceTimeline.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/StoreBrowser/PathBackups.h"

#include <algorithm>
#include <map>

namespace corvane {
namespace {

/// A package with more paths below it is not examined.
constexpr std::int64_t maxPackagePaths = 5'000;

/// The coming or going of a folder says something certain about its contents only where its other state is known to
/// be absent.
BrowseChange::Certainty certaintyForContents(const ChangeEntry& folder, const std::optional<ItemState>& otherState)
{
    // An unknown other state also counts as unproven, since an empty optional differs from absent.
    // A folder that was certainly added, but whose older state is unknown, therefore gives its
    // contents only an inferred arrival.
    const BrowseChange::Certainty certainty = certaintyOf(folder);
    const bool isUnproven = certainty == BrowseChange::Certainty::certain && otherState != ItemState::absent;
    return isUnproven ? BrowseChange::Certainty::inferred : certainty;
}

/// Gathers the facts of one path for every backup.
class PathFactsReader {
public:
    using Certainty = BrowseChange::Certainty;
    using Facts = PresenceTimeline::Facts;

    // Both arguments are held by reference and must outlive the reader.
    PathFactsReader(const IndexCoverage& coverage, const std::string& path) : coverage_(coverage), path_(path) {}

    void readEntries(ChangeIndexStore& store)
    {
        // The path and its ancestors are fetched together, as a change to a folder above can speak
        // for the path too.
        std::vector<std::string> paths = JournalPath::ancestors(path_);
        paths.push_back(path_);
        for (const auto& [set, entry] : store.historyEntries(paths)) {
            // This comes before the test of coverage, so the last change may stem from a set that
            // adds no facts. Each entry of the path replaces the one before, so the order in which
            // the store returns entries decides.
            if (entry.path == path_)
                lastChange = IndexedChange::fromEntry(entry, set);
            const ChangeSetRecord* cover = coverage_.coveringSet(path_, set.newerKey);
            // Facts are gathered for one interval per backup, that of the covering set. An entry
            // from a set with another older end would describe a different interval.
            if (!cover || set.olderKey != cover->olderKey || !JournalPath::isDescendant(path_, set.scope))
                continue;
            // A folder's entry may come from another set over the same interval, but the path's
            // own entry must come from the covering set itself.
            if (entry.path != path_)
                addAncestorEntry(changed_[set.newerKey], entry);
            else if (set.id == cover->id)
                addOwnEntry(changed_[set.newerKey], entry);
        }
    }

    /// After `readEntries`: a change inside a package is the package's own where no entry speaks for it.
    void readPackageChanges(ChangeIndexStore& store)
    {
        const auto changes = store.subtreeChanges(path_, maxPackagePaths);
        // No answer means that the package has too many paths below it. `factsOf` then withholds
        // trust for backups without an entry, because changes inside may have gone unseen.
        isTreeTooLarge_ = !changes;
        if (!changes)
            return;
        for (const std::int64_t key : coverage_.allKeys()) {
            const ChangeSetRecord* cover = coverage_.coveringSet(path_, key);
            const auto change = cover && cover->id ? changes->find(*cover->id) : changes->end();
            if (change == changes->end())
                continue;
            // Changes below the path suggest a folder, but an own entry that has already settled
            // the question is not overruled.
            isFolder = isFolder.value_or(true);
            if (!hasEntry(key))
                addPackageChange(*cover, change->second);
        }
    }

    /// The oldest complete set that speaks for the path.
    const ChangeSetRecord* firstCoveringSet() const
    {
        // Keys rise, so the first one with a covering set is the oldest.
        for (const std::int64_t key : coverage_.allKeys()) {
            if (const ChangeSetRecord* cover = coverage_.coveringSet(path_, key))
                return cover;
        }
        return nullptr;
    }

    Facts factsOf(std::int64_t key) const
    {
        const ChangeSetRecord* cover = coverage_.coveringSet(path_, key);
        const auto changed = changed_.find(key);
        Facts facts = changed == changed_.end() ? Facts() : changed->second;
        facts.key = key;
        // Without a covering set, or with unexamined contents and no entry, the facts keep their
        // default trust and name no older backup. Any ancestor facts already gathered still go
        // along.
        if (!cover || (isTreeTooLarge_ && !hasEntry(key)))
            return facts;
        if (cover->olderKey >= 1)
            facts.olderKey = cover->olderKey;
        facts.trust = trustForChangeSet(*cover);
        // Listed backups inside the set's interval make it unclear which of them first had the
        // change, so exact trust drops to estimated.
        if (facts.trust == BackupTrust::exact && !coverage_.listedKeysInside(*cover).empty())
            facts.trust = BackupTrust::estimated;
        return facts;
    }

    std::optional<IndexedChange> lastChange;
    std::optional<bool> isFolder;

private:
    bool hasEntry(std::int64_t key) const
    {
        const auto found = changed_.find(key);
        return found != changed_.end() && found->second.hasEntry();
    }

    void addOwnEntry(Facts& facts, const ChangeEntry& entry)
    {
        facts.own = Facts::Own{entry.change, entry.olderState, entry.newerState, certaintyOf(entry), entry.movedFrom};
        // If the item may have been replaced, its older state is cleared rather than passed on as
        // known.
        if (entry.mayHaveReplaced())
            facts.own->older.reset();
        isFolder = entry.isDirectory;
    }

    void addAncestorEntry(Facts& facts, const ChangeEntry& folder) const
    {
        if (folder.change == ChangeEntry::Change::added) {
            Facts::AncestorAdded added = facts.ancestorAdded.value_or(Facts::AncestorAdded());
            // The path's former place is the folder's former place plus the rest of the path: for
            // /a/new moved from /a/old, /a/new/x.txt came from /a/old/x.txt. The first such origin
            // found is kept.
            if (!added.movedFrom && folder.movedFrom)
                added.movedFrom = *folder.movedFrom + path_.substr(folder.path.size());
            // When several folders above were added, the greatest certainty value among them is
            // used.
            added.certainty = std::max(added.certainty, certaintyForContents(folder, folder.olderState));
            facts.ancestorAdded = std::move(added);
        } else if (folder.change == ChangeEntry::Change::removed && facts.ancestorRemoved != Certainty::certain) {
            // A removal already known as certain is never overwritten by that of another folder,
            // which may be less sure.
            facts.ancestorRemoved = certaintyForContents(folder, folder.newerState);
        } else if (folder.change == ChangeEntry::Change::modified && folder.isUnit) {
            // The entry of a replaced folder stands for its contents. A file in its place has none.
            if (folder.newerState != ItemState::file)
                facts.ancestorReplaced = true;
            else if (facts.ancestorRemoved != Certainty::certain)
                facts.ancestorRemoved = certaintyOf(folder);
        }
    }

    void addPackageChange(const ChangeSetRecord& set, const ChangeIndexStore::SubtreeChange& inside)
    {
        const Certainty certainty = inside.certainChange        ? Certainty::certain
                                    : inside.nearBoundaryChange ? Certainty::nearBoundary
                                                                : Certainty::inferred;
        // A change inside is recorded as a modification of the package itself, with a directory on
        // both sides. It replaces any own fact for this backup, so the caller first checks that
        // there is no entry.
        changed_[set.newerKey].own =
            Facts::Own{ChangeEntry::Change::modified, ItemState::directory, ItemState::directory, certainty, {}};
        // A last change from the same or a later backup stays. As keys are visited in rising
        // order, the newest change inside the package wins in the end.
        if (lastChange && lastChange->change.backupID >= set.newerKey)
            return;
        // Starting from an empty change keeps details of the earlier one, such as a former path,
        // from leaking into this one.
        lastChange = IndexedChange();
        lastChange->olderKey = set.olderKey;
        lastChange->change.path = path_;
        lastChange->change.isFolder = true;
        lastChange->change.certainty = certainty;
        lastChange->change.backupID = set.newerKey;
    }

    const IndexCoverage& coverage_;
    const std::string& path_;
    std::map<std::int64_t, Facts> changed_; // by backup: the entries of the path and the folders around it
    bool isTreeTooLarge_ = false;
};

std::map<std::int64_t, BackupObservation> readsByBackup(
    ChangeIndexStore& store, const std::string& path, const std::vector<BackupObservation>& observations)
{
    std::map<std::int64_t, BackupObservation> reads;
    // `emplace` keeps the first stored read of a backup, whereas an observation passed in replaces
    // it below. Observations of other paths are ignored.
    for (const BackupObservation& stored : store.backupReads(path))
        reads.emplace(stored.backupKey, stored);
    for (const BackupObservation& observation : observations) {
        if (observation.path == path)
            reads.insert_or_assign(observation.backupKey, observation);
    }
    return reads;
}

} // namespace

IndexHistory IndexHistory::read(ChangeIndexStore& store, PathBackups& backups, const std::string& path, bool isPackage,
    const std::vector<BackupObservation>& observations)
{
    const IndexCoverage& coverage = backups.coverage();
    PathFactsReader reader(coverage, path);
    reader.readEntries(store);
    if (isPackage)
        reader.readPackageChanges(store);

    // The backup before the first known change belongs to the timeline, even where nothing else names it.
    std::vector<std::int64_t> keys = coverage.allKeys();
    const ChangeSetRecord* first = reader.firstCoveringSet();
    // The list must stay sorted, both for this binary search and for the timeline. With keys 200
    // and 300 and a first set that starts at 100, the timeline begins at 100.
    if (first && first->olderKey >= 1 && !std::ranges::binary_search(keys, first->olderKey))
        keys.insert(std::ranges::lower_bound(keys, first->olderKey), first->olderKey);

    const std::map<std::int64_t, BackupObservation> reads = readsByBackup(store, path, observations);
    std::vector<PresenceTimeline::Facts> facts;
    facts.reserve(keys.size());
    for (const std::int64_t key : keys) {
        facts.push_back(reader.factsOf(key));
        // What was seen in the backup is set beside the facts from the index; it does not replace
        // them.
        if (const auto found = reads.find(key); found != reads.end())
            facts.back().observed = found->second;
    }

    PathBackups::View& view = backups.seenFrom(path);
    // Every key used here must be known to the view, because the backup is taken without a test.
    const auto backupOf = [&view](std::int64_t key) { return *view.backup(key); };
    PresenceTimeline::Result timeline = PresenceTimeline::result(facts, backupOf, coverage.existing(), isPackage);

    FileHistory history;
    history.path = path;
    // Where no entry or package change tells, the path counts as a file.
    history.isFolder = reader.isFolder.value_or(false);
    history.versions = std::move(timeline.versions);
    history.presence = std::move(timeline.presence);
    for (const std::int64_t key : timeline.unknown)
        history.unknownBackups.push_back(backupOf(key));
    // `existing` has a value only for a non-empty list, so there is a first element, and it is the
    // oldest.
    if (coverage.existing())
        history.oldestBackup = backupOf(*coverage.existing()->begin());
    // If the first set has no older backup, the mark falls on the set's newer one. Without a
    // covering set, no mark is made.
    if (first)
        history.markNotIndexedBefore(backupOf(first->olderKey >= 1 ? first->olderKey : first->newerKey));
    return {std::move(history), std::move(reader.lastChange)};
}

void addLiveState(FileHistory& history, const FileLookup& lookup)
{
    history.onThisMac = lookup;
    // The live state overrides the folder flag from the index; without one, the flag stays.
    if (lookup.stat())
        history.isFolder = lookup.stat()->state == ItemState::directory;
    // This comes last, so that it works on a history that already holds the live lookup.
    history.markOnlyInCloud();
}

} // namespace corvane
