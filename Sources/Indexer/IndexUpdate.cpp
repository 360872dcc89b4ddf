/*
 * Runs the update of one scope, from checking the backup list to judging the pairs, on state that
 * the steps hand on in members. The list is checked first, then spanning sets are planned for
 * splitting, pairs are made, the store is fitted to them, and one replay fetches history before
 * the loop judges the pairs in order. `write` collects the resulting records, and `run` moves them
 * out at the end, so an object serves for one run.
 */
#include "Sources/Indexer/IndexUpdate.h"

#include "Sources/Base/JournalPath.h"
#include "Sources/Indexer/ListedBackups.h"

#include <algorithm>
#include <limits>

namespace corvane {

using Status = ChangeSetRecord::Status;

namespace {

SetsByNewer byNewer(const std::vector<ChangeSetRecord>& sets)
{
    SetsByNewer map;
    for (const ChangeSetRecord& set : sets)
        map.emplace(set.newerKey, set);
    return map;
}

std::vector<ChangeSetRecord> values(const SetsByNewer& sets)
{
    std::vector<ChangeSetRecord> list;
    for (const auto& [newerKey, set] : sets)
        list.push_back(set);
    return list;
}

// Each backup must have an index key, as it is dereferenced unchecked.
std::vector<std::int64_t> keysOf(const std::vector<BackupPoint>& backups)
{
    std::vector<std::int64_t> keys;
    for (const BackupPoint& backup : backups)
        keys.push_back(*backup.indexKey());
    return keys;
}

// Event IDs of different event stores can't be compared, so rows of other stores would claim
// coverage that doesn't exist.
std::vector<JournalCoverage> currentCoverage(const ChangeIndexer& indexer)
{
    std::vector<JournalCoverage> rows = indexer.journal->coverageRows();
    std::erase_if(rows, [&](const JournalCoverage& row) { return row.storeUUID != indexer.currentStoreUUID; });
    return rows;
}

} // namespace

std::vector<ChangeSetRecord> ChangeIndexer::update(
    const std::string& scope, const std::vector<BackupPoint>& backups, const UpdateOptions& options)
{
    return IndexUpdate(*this, JournalPath::normalize(scope), backups, options).run();
}

// `sets_` starts as a copy of `oldSets_`, which therefore has to be declared before it. `options_`
// is a reference, so the options must outlive the object.
IndexUpdate::IndexUpdate(ChangeIndexer& indexer, const std::string& scope, const std::vector<BackupPoint>& backups,
    const ChangeIndexer::UpdateOptions& options)
    : indexer_(indexer),
      scope_(scope),
      options_(options),
      listed_(listedBackups(backups)),
      oldSets_(byNewer(indexer.store->checkedChangeSets(scope))),
      isTagged_(indexer.store->tagTablesExist()),
      sets_(oldSets_)
{}

std::vector<ChangeSetRecord> IndexUpdate::run()
{
    // Throws on a refused list, before the steps below change the store.
    checkList();
    // One backup makes no pair. Returning here also leaves the stored sets alone, since
    // `deleteUnlisted` would keep none of them.
    if (listed_.size() < 2)
        return {};
    holes_ = indexer_.journal->checkedHoles(indexer_.currentStoreUUID);
    // Needs the holes, and has to run before `makePairs`, which leaves out the backups inside of
    // the planned splits.
    if (isTagged_)
        findSegments();
    makePairs();
    // Comes before the deletion, which removes the sets that end at thinned backups and so the
    // very ones to be merged.
    for (const Pair& pair : pairs_)
        mergeOverThinned(pair);
    deleteUnlisted();
    findHorizon();
    replayHistory();

    if (options_.progress)
        options_.progress(0, static_cast<std::int64_t>(pairs_.size() - start_));
    for (std::size_t index = 0; index < pairs_.size(); ++index) {
        const bool isWithinHorizon = index >= start_;
        try {
            // The last argument is also true for the pair right before the horizon. Written as
            // `index + 1`, since `start_ - 1` would wrap around at 0.
            judge(pairs_[index], isWithinHorizon, index + 1 >= start_);
        } catch (...) {
            // A pair that fails still counts as done for the progress before the error goes on to
            // the caller.
            if (isWithinHorizon)
                count();
            throw;
        }
        if (isWithinHorizon)
            count();
    }
    if (options_.stats && isTagged_) {
        // With five splits planned and three counted as done, two spanning sets were kept.
        stats_.spanningKept = static_cast<std::int64_t>(splits_.size()) - stats_.split;
        options_.stats(stats_);
    }
    return std::move(results_);
}

void IndexUpdate::checkList()
{
    // Judging by destination needs a destination for each backup. If a single one lacks it, the
    // list is checked as a whole.
    if (isTagged_ && std::ranges::all_of(listed_, [](const BackupPoint& backup) { return !!backup.destinationID; }))
        return checkDestinations();
    if (options_.skipsListChecks)
        return;
    if (const auto refusal = ChangeIndexer::refusal(values(oldSets_), keysOf(listed_)))
        throw ChangeIndexer::IndexError(*refusal);
}

void IndexUpdate::checkDestinations()
{
    const auto refusals = indexer_.scopeRefusals(scope_, listed_, options_.notJudged);
    // Gathered before the checks can be skipped, so the numbers are also there when a list is
    // accepted without them.
    if (options_.stats) {
        std::map<std::int64_t, std::string> listedDestinations;
        std::set<std::string> judged;
        for (const BackupPoint& backup : listed_) {
            listedDestinations.emplace(*backup.indexKey(), *backup.destinationID);
            if (!options_.notJudged.contains(*backup.destinationID))
                judged.insert(*backup.destinationID);
        }
        std::map<std::int64_t, std::string> recordedDestinations;
        for (const ListedBackup& backup : indexer_.store->listedBackups().value_or(std::vector<ListedBackup>()))
            recordedDestinations.emplace(backup.key, backup.destination);
        stats_.mergedWalkOnly =
            mergedWalkOnly(values(oldSets_), keysOf(listed_), listedDestinations, recordedDestinations, judged);
    }
    if (options_.skipsListChecks || refusals.empty())
        return;
    // The refusals of all destinations go into one error, not just the first.
    std::vector<ListRefusal> all;
    for (const auto& [destination, refusal] : refusals)
        all.push_back(refusal);
    throw ChangeIndexer::IndexError(ListRefusal::combined(all));
}

/// Where sets span listed backups, new ones may take their place.
void IndexUpdate::findSegments()
{
    std::map<std::int64_t, const BackupPoint*> backups;
    for (const BackupPoint& backup : listed_)
        backups.emplace(*backup.indexKey(), &backup);
    for (SetSegment& segment : spanningSegments(sets_, keysOf(listed_))) {
        const BackupPoint& start = *backups.at(segment.a);
        // A segment that can't be split is kept aside, and its inner backups get pairs of their
        // own in `makePairs`.
        if (!canSplit(segment.pieces, start, holesFor({start, *backups.at(segment.b)}))) {
            keptSegments_.push_back(std::move(segment));
            continue;
        }
        std::vector<BackupPoint>& inner = splits_[segment.b];
        for (const std::int64_t key : segment.inner)
            inner.push_back(*backups.at(key));
    }
}

void IndexUpdate::makePairs()
{
    std::set<std::int64_t> inner;
    for (const auto& [newerKey, backups] : splits_) {
        for (const BackupPoint& backup : backups)
            inner.insert(*backup.indexKey());
    }
    // `older` doesn't advance over an inner backup. With 10, 20 and 30 listed and 20 inside of a
    // split, the one pair is 10 to 30.
    const BackupPoint* older = nullptr;
    for (const BackupPoint& backup : listed_) {
        if (inner.contains(*backup.indexKey()))
            continue;
        if (older)
            pairs_.push_back({*older, backup});
        older = &backup;
    }
}

void IndexUpdate::deleteUnlisted()
{
    // Sets are kept by their newer end, so one that ends at the first listed backup or inside of a
    // planned split is deleted too.
    std::set<std::int64_t> kept;
    for (const Pair& pair : pairs_)
        kept.insert(*pair.newer.indexKey());
    indexer_.store->deleteSets(scope_, kept);
}

void IndexUpdate::findHorizon()
{
    using Limits = std::numeric_limits<std::int64_t>;
    // With six backups there are five pairs. A horizon of two gives index 5 - 2 + 1 = 4, the fifth
    // backup, and the pairs that end at the fifth and sixth are within.
    const auto pairCount = static_cast<std::int64_t>(listed_.size()) - 1; // with those that splits give back
    const std::int64_t within = options_.horizonPairs.value_or(pairCount);
    if (within <= 0)
        horizonKey_ = Limits::max();
    else if (within < pairCount)
        horizonKey_ = *listed_[static_cast<std::size_t>(pairCount - within) + 1].indexKey();
    else
        horizonKey_ = Limits::min();
    // If no pair reaches the key, `start_` is the number of pairs, and none is within the horizon.
    const auto first =
        std::ranges::find_if(pairs_, [this](const Pair& pair) { return *pair.newer.indexKey() >= horizonKey_; });
    start_ = static_cast<std::size_t>(first - pairs_.begin());
}

/// One replay brings the journal all that the pairs will ask of it.
void IndexUpdate::replayHistory()
{
    std::optional<std::uint64_t> lowest;
    for (std::size_t index = start_; index < pairs_.size(); ++index) {
        const Pair& pair = pairs_[index];
        if (needsJournal(pair) || splitNeedsHistory(pair))
            lowest = std::min(lowest.value_or(EventRange::open), pair.range().lowerExclusive);
    }
    if (!lowest || !indexer_.replayer)
        return;
    // The rows are read afresh and not kept in `coverage_`, as the replay may change them. Where
    // no coverage is found for the path, the replay starts at the lowest ID needed.
    const std::optional<std::uint64_t> covered = coverageForPath(currentCoverage(indexer_), scope_, *lowest);
    indexer_.replayer->replay(scope_, covered.value_or(*lowest));
}

bool IndexUpdate::needsJournal(const Pair& pair) const
{
    // A pair that keeps its set, has a problem of its own or has a hole in its window gains
    // nothing from a replay.
    return !reusableSet(pair) && !pair.check(indexer_.currentStoreUUID) && !pair.firstHole(holes_);
}

bool IndexUpdate::splitNeedsHistory(const Pair& pair) const
{
    const auto inner = splits_.find(*pair.newer.indexKey());
    // The first inner backup is the newer end of the first piece, so a split that begins before
    // the horizon asks for no history.
    return inner != splits_.end() && *inner->second.front().indexKey() >= horizonKey_ && pair.older.lastEventID;
}

std::vector<EventRange> IndexUpdate::holesFor(const Pair& pair) const
{
    // The holes were read for the current event store and mean nothing for the IDs of another.
    return pair.isOf(indexer_.currentStoreUUID) ? holes_ : std::vector<EventRange>();
}

bool IndexUpdate::journalSawWindow(const Pair& pair)
{
    const std::optional<std::string>& store = indexer_.currentStoreUUID;
    if (!pair.older.lastEventID || !pair.newer.lastEventID || pair.older.fsEventStoreUUID != store ||
        pair.newer.fsEventStoreUUID != store)
        return false;
    const EventRange window = pair.range();
    if (window.isEmpty())
        return false;
    // Loaded on the first call and reused for the rest of the update.
    if (!coverage_)
        coverage_ = currentCoverage(indexer_);
    // A partial overlap is enough; this doesn't tell whether the journal holds the whole window.
    return std::ranges::any_of(*coverage_, [&](const JournalCoverage& row) {
        return window.overlaps({row.fromID, row.toID});
    });
}

ChangeSetRecord IndexUpdate::recordFor(const Pair& pair) const
{
    ChangeSetRecord record = ChangeSetRecord::between(scope_, pair.older, pair.newer);
    record.lowerID = pair.older.lastEventID;
    record.upperID = pair.newer.lastEventID;
    // One estimated end makes the whole window an estimate.
    const bool isEstimated = pair.older.boundaryEstimate || pair.newer.boundaryEstimate;
    record.boundary = isEstimated ? ChangeSetRecord::Boundary::estimated : ChangeSetRecord::Boundary::exact;
    record.status = Status::pending;
    record.builtAt = indexer_.now();
    return record;
}

// The reference points into `results_`, so it holds only until the next write.
const ChangeSetRecord& IndexUpdate::write(const ChangeSetRecord& record, const Entries& entries)
{
    return results_.emplace_back(indexer_.store->replaceSet(record, entries));
}

const ChangeSetRecord& IndexUpdate::mark(const Pair& pair, const JournalWindow::Problem& problem)
{
    ChangeSetRecord record = recordFor(pair);
    record.status = problem.status;
    record.note = problem.note;
    const ChangeSetRecord& stored = write(record, {});
    // This pair has no entries, so states learnt before it can't be carried over to the pairs
    // behind it.
    known_ = KnownStates();
    return stored;
}

// The entries are read back by the record's ID, so the set must be a stored one.
void IndexUpdate::learn(const ChangeSetRecord& set) { known_.record(indexer_.store->checkedEntries(*set.id)); }

void IndexUpdate::count()
{
    ++done_;
    if (options_.progress)
        options_.progress(done_, static_cast<std::int64_t>(pairs_.size() - start_));
}

} // namespace corvane
