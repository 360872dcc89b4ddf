/*
 * Checks change sets from the journal by walking one of the two backups and comparing what it
 * finds with the index. The caller first asks next() for a due set and then passes it to run(),
 * which opens the backups, walks, compares, stores the result and logs it. The stored checks steer
 * what follows: they exclude their pairs, set the interval and decide which backup is walked next.
 * An attempt that ends without a stored check is either noted as a failure of the pair or simply
 * left for later.
 */
#include "Sources/Scanner/Pairs/PairChecks.h"

#include "Platform/Foundation/Text.h"

#include <algorithm>

namespace corvane {

using BackupScanPlan::IndexedPair;
using platform::concat;
using platform::Private;
using Category = ScanIndexComparison::Category;
using Check = BackupScanStore::Check;

namespace {

constexpr const char* deletedChecksKey = "deletedPairChecks";
constexpr std::size_t shownExamples = 3;

/// Whether the walk didn't get into its scope at all.
bool isUnreadable(const InMemoryScan& found)
{
    // A few visited items are tolerated because the walk may count the scope itself before it
    // fails. Errors deeper in a walk that found something don't make the scope unreadable.
    return found.rows.empty() && found.visited < 3 && !found.errors.empty();
}

ScanIndexComparison::Lookup lookUp(const BackupTree& tree, const std::string& path)
{
    try {
        if (std::optional<ScanItem> item = tree.item(path))
            return std::move(*item);
        return ScanIndexComparison::Absent();
    } catch (const BackupTreeError& error) {
        // A lasting error is an answer about this path, and the comparison goes on. Any other
        // error says nothing about the path, so it ends the whole check and reaches the handler in
        // run().
        if (!error.isLasting())
            throw;
        return ScanIndexComparison::Unreadable();
    }
}

std::string countsText(const ScanIndexComparison& comparison)
{
    std::vector<std::string> counts;
    for (const auto& [category, count] : comparison.counts)
        counts.push_back(concat(caseName(category), " ", count));
    return platform::join(counts, ", ");
}

LogText examples(const ScanIndexComparison& comparison)
{
    LogText text;
    std::size_t shown = 0;
    for (const BackupScanStore::Sample& sample : comparison.samples) {
        const auto category = caseNamed<Category>(sample.category);
        // Only samples of these two categories are shown, at most three in their stored order.
        // Samples of other categories are skipped without using up a place.
        if (shown == shownExamples ||
            (category != Category::onlyIndexMissedByScan && category != Category::bothOpposite))
            continue;
        text = {text, shown++ == 0 ? "" : ", ", Private{sample.path}, " (", sample.category, ")"};
    }
    return text;
}

} // namespace

// MARK: Which one

std::optional<IndexedPair> PairChecks::next(
    const BackfillPlan::RecordsByScope& records, const std::set<std::int64_t>& listed, platform::Time now) const
{
    std::vector<IndexedPair> candidates;
    for (const auto& [scope, sets] : records) {
        std::vector<ChangeSetRecord> journaled;
        // Sets that a scan produced are left out: checking them with another scan wouldn't test
        // the journal.
        std::ranges::copy_if(sets, std::back_inserter(journaled), [](const ChangeSetRecord& set) {
            return set.status == ChangeSetRecord::Status::complete && set.method == ChangeSetRecord::Method::journal;
        });
        std::ranges::move(BackupScanPlan::pairsWithSetID(journaled, scope), std::back_inserter(candidates));
    }

    std::vector<std::string> outcomes;
    std::set<BackfillPlan::PairKeys> checked;
    // Starts with the attempt kept in memory, so that one which left no stored check delays the
    // next one too.
    std::optional<platform::Time> last = lastAttempt_;
    for (const Check& check : context_.services.store->checks(Check::Kind::pair)) {
        // Collected in the order the store returns them; checkInterval relies on the oldest being
        // first.
        outcomes.push_back(check.outcome);
        checked.emplace(check.olderKey, check.newerKey);
        last = last ? std::max(*last, check.checkedAt) : check.checkedAt;
    }
    const BackupScannerConfiguration& configuration = context_.configuration;
    const double interval = BackupScanPlan::checkInterval(outcomes, configuration.pairCheckRelaxAfter,
        configuration.pairCheckInterval, configuration.relaxedPairCheckInterval);
    return BackupScanPlan::nextPairCheck(candidates, listed, checked, last, now, interval);
}

PairChecks::Orientation PairChecks::nextOrientation() const
{
    BackupScanStore& store = *context_.services.store;
    std::int64_t deleted = 0;
    platform::parseNumber(store.metaValue(deletedChecksKey).value_or(""), deleted);
    const auto stored = static_cast<std::int64_t>(store.checks(Check::Kind::pair).size());
    // The deleted checks are added so that removing old ones doesn't disturb the alternation: 7
    // stored checks, or 5 stored and 2 deleted, both give 7 and thus backward.
    return (stored + deleted) % 2 == 0 ? Orientation::forward : Orientation::backward;
}

// MARK: The check

ScannerOutcome PairChecks::run(
    const IndexedPair& indexed, const ScanPair& pair, const std::vector<ChangeSetRecord>& records)
{
    // Set before the backups are opened, so a pair that can't be opened isn't tried again until
    // the interval is over.
    lastAttempt_ = context_.now();
    backups_.forgetKept();
    context_.state.setPhase(BackupScannerStatus::Phase::checking);
    const std::int64_t endedAtStart = context_.sessionsEnded(); // a Stop may come while the backups are mounted
    const PairOpening::Result opened = opening_.open(pair, nullptr);
    // Not every unsuccessful opening is a failure of the pair; only one that brings an error is
    // counted. The opening decides how the scanner goes on.
    if (!opened.trees) {
        if (opened.failure)
            failures_.note(pair, *opened.failure);
        return opened.outcome;
    }
    try {
        return check(indexed, pair, *opened.trees, records, endedAtStart);
    } catch (const std::exception& error) {
        const auto* const treeError = dynamic_cast<const BackupTreeError*>(&error);
        // A backup that disappeared says nothing about the pair, so this isn't counted as a
        // failure or recorded as an error. All others below are, and may end in the report that
        // the pair is stuck.
        if (treeError && treeError->isGone()) {
            backups_.closeAll();
            context_.log(
                PipelineLogLevel::notice, {"backfill check ", pair.label(), ": a backup went away; tried again later"});
            return ScannerOutcome::wait(context_.configuration.gatedRecheck);
        }
        const LogText text = errorText(error);
        context_.log(PipelineLogLevel::error, {"backfill check ", pair.label(), ": ", text});
        context_.recordError(text.text());
        failures_.note(pair, text);
        return ScannerOutcome::wait(context_.configuration.retryDelay);
    }
}

ScannerOutcome PairChecks::check(const IndexedPair& indexed, const ScanPair& pair, const PairTrees& trees,
    const std::vector<ChangeSetRecord>& records, std::int64_t endedAtStart)
{
    const BackupScannerConfiguration& configuration = context_.configuration;
    // The orientation is settled before the walk and kept with it. Asking again after the result
    // is stored would give the opposite one, as the number of checks has grown by then.
    Walk walk{{}, nextOrientation(), context_.now(), endedAtStart};
    const bool isBackward = walk.orientation == Orientation::backward;
    // Forward walks the newer backup with the older as reference; backward swaps the two and tells
    // the scan so.
    const TreeScan scan{.target = isBackward ? trees.older : trees.newer,
        .reference = isBackward ? trees.newer : trees.older,
        .targetIsOlder = isBackward,
        .recordUnitContents = isBackward};
    std::optional<InMemoryScan> found = scan.inMemoryScan(
        {indexed.scope}, configuration.maxCheckVisits, {.random = context_.services.random, .picked = std::nullopt},
        [&] { return context_.shouldStopWork(walk.endedAtStart); },
        [&] { return context_.mustStop(walk.endedAtStart); });
    // A stopped walk stores nothing, so the pair stays unchecked and the next try has the same
    // orientation.
    if (!found) {
        lastAttempt_.reset(); // it is tried again soon
        return ScannerOutcome::wait(configuration.gatedRecheck);
    }
    walk.found = std::move(*found);
    // Must come before the comparison: the empty result of an unreadable scope would otherwise be
    // held against all the entries of the index.
    if (isUnreadable(walk.found))
        return recordUnreadable(indexed, pair, walk);

    const std::vector<ChangeEntry> entries = context_.services.index->entries(indexed.setID);
    // The lookup returns the state in the older backup first, whichever of them was walked.
    // Folders that the walk didn't reach are passed along so that the comparison can take them
    // into account.
    const auto comparison = ScanIndexComparison::compare(walk.found.rows, entries,
        neighbourPaths(indexed.setID, records), configuration.samplesPerCategory, walk.found.unreached,
        [&](const std::string& path) { return std::pair(lookUp(*trees.older, path), lookUp(*trees.newer, path)); });
    recordComparison(indexed, walk, comparison, static_cast<std::int64_t>(entries.size()));
    report(pair, walk, comparison);

    // Runs after the result is stored, so a suspension doesn't lose the check. It concerns a
    // folder the scan skips on purpose, not the compared set.
    if (const std::optional<std::string>& folder = walk.found.pickedSkipped;
        folder && skippedFolders_.isDifferent(*folder, pair, trees, walk.endedAtStart))
        suspension_.suspend(
            {"the skipped folder ", Private{*folder}, " differs between ", pair.older.name, " and ", pair.newer.name});
    context_.state.update([](ScannerState::Fields& fields) { fields.status.clearCurrent(); });
    return ScannerOutcome::again();
}

// Collects the paths of the sets directly before and after this one in its scope. With complete
// sets ending at 100, 200 and 300, the set ending at 200 gets the paths of the other two, and the
// one ending at 100 only those of 200. A set that isn't among the complete ones gets none.
std::set<std::string> PairChecks::neighbourPaths(std::int64_t setID, const std::vector<ChangeSetRecord>& records) const
{
    std::vector<ChangeSetRecord> complete;
    std::ranges::copy_if(records, std::back_inserter(complete),
        [](const ChangeSetRecord& set) { return set.status == ChangeSetRecord::Status::complete; });
    std::ranges::stable_sort(complete, std::less<>(), &ChangeSetRecord::newerKey);
    std::set<std::string> paths;
    const auto add = [&](const ChangeSetRecord& neighbour) {
        // A neighbour without an ID has no stored entries to read, and the next one beyond it
        // isn't taken instead.
        if (!neighbour.id)
            return;
        for (ChangeEntry& entry : context_.services.index->entries(*neighbour.id))
            paths.insert(std::move(entry.path));
    };
    const auto own = std::ranges::find(complete, std::optional(setID), &ChangeSetRecord::id);
    if (own == complete.end())
        return paths;
    if (own != complete.begin())
        add(*std::prev(own));
    if (std::next(own) != complete.end())
        add(*std::next(own));
    return paths;
}

// MARK: What it says

Check PairChecks::record(const IndexedPair& indexed, const Walk& walk) const
{
    // Fills in what both kinds of result share; the callers add the outcome. The duration runs
    // from the start of the walk to this call, so it includes the comparison but not the opening
    // of the backups.
    Check check;
    check.kind = Check::Kind::pair;
    check.scope = indexed.scope;
    check.olderKey = indexed.olderKey;
    check.newerKey = indexed.newerKey;
    check.checkedAt = context_.now();
    check.visited = walk.found.visited;
    check.seconds = check.checkedAt - walk.start;
    check.orientation = caseName(walk.orientation);
    return check;
}

ScannerOutcome PairChecks::recordUnreadable(const IndexedPair& indexed, const ScanPair& pair, const Walk& walk)
{
    // There is at least one error here, as isUnreadable requires it.
    const BackupTreeError& error = walk.found.errors.front();
    Check check = record(indexed, walk);
    // The stored check keeps next() from choosing this pair again, but "failed" doesn't count
    // towards the longer interval.
    check.outcome = "failed";
    check.note = error.what();
    context_.services.store->recordCheck(check, {});
    // Unreadable is a result too, so it ends the row of failed attempts.
    failures_.clear();
    context_.log(PipelineLogLevel::notice,
        {"backfill check ", pair.label(), ": the scope can't be read (", errorText(error), ")"});
    return ScannerOutcome::again();
}

void PairChecks::recordComparison(
    const IndexedPair& indexed, const Walk& walk, const ScanIndexComparison& comparison, std::int64_t indexEntries)
{
    const InMemoryScan& found = walk.found;
    const bool disagrees = comparison.disagrees();
    Check check = record(indexed, walk);
    // A disagreement outweighs an early stop. A partial check without one still counts as good in
    // checkInterval.
    check.outcome = disagrees ? "mismatch" : found.isTruncated ? "partial" : "ok";
    check.counts = comparison.countsByName();
    // Rows that merely say an item is present aren't changes and would inflate the number next to
    // indexEntries.
    check.counts["scanRows"] =
        std::ranges::count_if(found.rows, [](const ScanRow& row) { return row.change != ScanChange::present; });
    check.counts["indexEntries"] = indexEntries;
    check.counts["unreadableFolders"] = static_cast<std::int64_t>(found.errors.size());
    check.counts["skippedFolders"] = found.skippedFolders;
    if (found.isTruncated)
        check.note =
            concat("stopped after ", found.visited, " items, ", found.unreached.size(), " folders not reached");
    // Stored first: if this throws, neither the failures are cleared nor the counters raised for a
    // check that doesn't exist.
    context_.services.store->recordCheck(check, comparison.samples);
    failures_.clear();
    context_.state.update([&](ScannerState::Fields& fields) {
        ++fields.status.checks;
        fields.status.mismatches += disagrees ? 1 : 0;
    });
}

void PairChecks::report(const ScanPair& pair, const Walk& walk, const ScanIndexComparison& comparison)
{
    const LogText summary{"backfill check ", pair.label(), " (", caseName(walk.orientation), "): both ",
        comparison.agreedCount(), ", only the scan ", comparison.scanOnlyCount(), ", only the index ",
        comparison.indexOnlyCount(), " (", countsText(comparison), "); ", walk.found.visited, " items looked at",
        walk.found.isTruncated ? ", stopped early" : ""};
    // Agreement is only logged. A disagreement is also recorded as an error, with the names of the
    // backups but without the paths of the examples.
    if (!comparison.disagrees())
        return context_.log(PipelineLogLevel::notice, summary);
    context_.log(PipelineLogLevel::error,
        {summary, "; the scan DISAGREES with changes the backups show, e.g. ", examples(comparison)});
    context_.recordError(
        concat("the scan disagrees with the index between ", pair.older.name, " and ", pair.newer.name));
}

} // namespace corvane
