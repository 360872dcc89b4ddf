/*
 * Deletes journal events by a plan made from the change index, or only estimates what that would
 * take. Both ways fill one report, in which the purge of retired event stores is held apart from
 * the planned ranges. A real run that gets through stores its time, and the check for a due run
 * reads it back. The last part clears stale backup rows from the index, going by the current event
 * store and how far back its coverage reaches in the journal.
 */
#include "Platform/Foundation/Text.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Base/EventRangeLists.h"
#include "Sources/Index/SetNotes.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Journal/Store/JournalMeta.h"
#include "Sources/Journal/Store/JournalStore.h"
#include "Sources/Retention/JournalRetention.h"

#include <algorithm>
#include <chrono>

namespace corvane {

using platform::concat;
using platform::Time;

namespace {

using Report = JournalRetention::Report;
using Work = JournalRetention::Work;

// In seconds: 30 days are 2,592,000. staleBackupRows takes this off the current time for its
// cut-off key.
constexpr double staleAfter = 30 * 86'400;

// What decides about deletions is read in the forms that fail.

std::optional<std::string> currentEventStore(JournalStore& journal)
{
    return JournalStore::metaValue(journal.lock(), JournalMeta::storeUUIDKey);
}

// A row counts once however many ranges touch it: a row from 100 to 200 with ranges 50 to 120 and
// 180 to 300 adds 1, not 2.
std::int64_t countCoverageRows(JournalStore& journal, const std::vector<EventRange>& ranges)
{
    const std::vector<JournalCoverage> rows = JournalStore::coverageRows(journal.lock());
    return std::ranges::count_if(rows, [&ranges](const JournalCoverage& row) {
        return std::ranges::any_of(ranges, [&row](const EventRange& range) {
            return range.overlaps({row.fromID, row.toID});
        });
    });
}

std::int64_t purgedEvents(const Report& report) { return report.storePurge ? report.storePurge->events : 0; }

// MARK: Rehearsing

/// The share of the tables that these events and nodes take; nothing where the sizes of tables can't be told.
std::optional<std::int64_t> estimateBytes(JournalStore& journal, const JournalStore::PruneEstimate& estimate)
{
    // Answered before the sizes are asked for, so that no events means 0 bytes even where sizes
    // can't be told.
    if (estimate.events == 0)
        return 0;
    const auto sizes = journal.tableSizes();
    if (!sizes)
        return std::nullopt;
    // Adds up the table and its index and scales by rows: 8,000,000 bytes with 100 of 1,000 rows
    // give 800,000. A name without a size adds nothing, and a table without rows divides by 1
    // instead of 0.
    const auto share = [&sizes](const char* table, const char* index, std::int64_t part, std::int64_t rows) {
        double bytes = 0;
        for (const char* name : {table, index}) {
            if (const auto size = sizes->find(name); size != sizes->end())
                bytes += static_cast<double>(size->second);
        }
        return bytes * static_cast<double>(part) / static_cast<double>(std::max<std::int64_t>(rows, 1));
    };
    return static_cast<std::int64_t>(share("events", "events_by_path", estimate.events, journal.totalEvents()) +
                                     share("nodes", "sqlite_autoindex_nodes_1", estimate.nodes, journal.totalNodes()));
}

void rehearse(Report& report, JournalStore& journal, const std::optional<std::string>& storeUUID, const Work& work)
{
    report.coverageRows = countCoverageRows(journal, report.plan.ranges);
    std::vector<EventRange> ranges = report.plan.ranges;
    if (storeUUID && work.liveHead) {
        report.storePurge = journal.planRetiredStorePurge(*storeUUID, work.liveHead(), true);
        // The purge's range joins the planned ones so that a single estimate covers both.
        if (report.storePurge->range)
            ranges.push_back(*report.storePurge->range);
    }
    const JournalStore::PruneEstimate estimate = journal.pruneEstimate(ranges);
    // The estimate includes the purge, which the report counts apart: 1,000 events with 300 purged
    // leave 700 here, while the bytes stand for all 1,000.
    report.events = estimate.events - purgedEvents(report);
    if (estimate.events > 0) // as in earnest: paths are looked at only where events went
        report.nodes = estimate.nodes;
    report.bytes = estimateBytes(journal, estimate);
}

// MARK: Pruning

std::int64_t freeBytes(JournalStore& journal)
{
    const JournalStore::StorageStats stats = journal.storageStats();
    return stats.pageSize * stats.freePages;
}

void carryOut(Report& report, JournalStore& journal, ChangeIndexStore& index,
    const std::optional<std::string>& storeUUID, Time now, const Work& work)
{
    // Read before the first deletion, because the bytes reported are the growth in free pages from
    // here on.
    const std::int64_t freeBefore = freeBytes(journal);
    if (storeUUID && work.liveHead)
        report.storePurge = journal.purge(*storeUUID, work.liveHead, {work.deleteBatch, work.pause});

    report.coverageRows = countCoverageRows(journal, report.plan.ranges);
    // Before the events go: a set must never look as if it could still be made.
    report.estimatedSetsNoted =
        index.appendNote(std::string(SetNotes::keptEstimated), std::nullopt, report.plan.estimatedSets);
    report.givenUpSetsNoted = index.appendNote(
        std::string(SetNotes::givenUpWhenPruned), std::string(SetNotes::givenUp), report.plan.givenUpSets);
    for (const EventRange& range : report.plan.ranges)
        report.events += journal.deleteRange(range, {work.deleteBatch, work.pause}, storeUUID).events;

    const bool hasDeleted = report.events + purgedEvents(report) > 0;
    if (hasDeleted)
        report.nodes = journal.deleteUnusedNodes({work.nodeBatch, work.pause});
    // Measured before the vacuum, which gives free pages back and would shrink the figure. If the
    // free space fell, 0 is reported.
    report.bytes = std::max<std::int64_t>(freeBytes(journal) - freeBefore, 0);
    // The pause is capped for this step: 0.2 becomes 0.05, while 0.01 stays as it is.
    report.vacuumedBytes = journal.incrementalVacuum({work.vacuumStep, std::min(work.pause, 0.05)});

    // The last step that can fail: a pass that broke off is due again.
    journal.setMetaValue(JournalMeta::lastPruneKey, concat(static_cast<std::int64_t>(now.seconds)));
    if (hasDeleted || report.vacuumedBytes > 0)
        journal.checkpoint();
}

} // namespace

// The current store is read once, so that the plan and the deletions go by the same one. A dry run
// doesn't write the time of the last prune and so doesn't put off the next real run.
JournalRetention::Report JournalRetention::prune(
    JournalStore& journal, ChangeIndexStore& index, const Rules& rules, const Work& work)
{
    const auto start = std::chrono::steady_clock::now();
    const std::optional<std::string> storeUUID = currentEventStore(journal);
    Report report;
    report.plan = planFromIndex(index, storeUUID, rules);
    report.dryRun = work.dryRun;
    if (work.dryRun)
        rehearse(report, journal, storeUUID, work);
    else
        carryOut(report, journal, index, storeUUID, rules.now, work);
    report.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    return report;
}

// A retired store that can be purged makes a run due at once, whatever the interval. Without a
// live head or a current store, or when the journal throws a StoreError, only the time of the last
// run counts.
bool JournalRetention::isDue(JournalStore& journal, Time now, const LiveHead& liveHead, double interval)
{
    try {
        const std::optional<std::string> storeUUID = currentEventStore(journal);
        if (liveHead && storeUUID && !journal.planRetiredStorePurge(*storeUUID, liveHead(), false).stores.empty())
            return true;
    } catch (const JournalStore::StoreError&) {
        // The time decides.
    }
    const auto last = JournalMeta::number(journal.metaValue(JournalMeta::lastPruneKey));
    if (!last)
        return true;
    // With an interval of 86,400 and a last run at 1,000,000, a run is due from 1,086,400 on. At
    // 999,000 the age is -1,000 and it is due too; otherwise a last run in the future would block
    // runs until the clock had passed it.
    const double age = now.seconds - static_cast<double>(*last);
    return age >= interval || age < 0; // the clock may have been set back
}

std::optional<std::string> JournalRetention::purgeSummary(const RetiredStorePurge& purge)
{
    // A purge that took no store is still worth a line if it has a reason for keeping something.
    if (purge.stores.empty() && !purge.kept)
        return std::nullopt;
    return concat("retired FSEvents store(s) ", platform::join(purge.stores, ", "), ": ", purge.events, " events, ",
        purge.coverageRows, " coverage row(s), ", purge.holes, " hole(s), ", purge.prunedLogRows, " prune-log row(s)",
        purge.range ? " in " + purge.range->description() : "", purge.kept ? "; " + *purge.kept : "");
}

// MARK: Backups that nothing needs

std::optional<std::vector<std::int64_t>> JournalRetention::staleBackupRows(
    JournalStore& journal, ChangeIndexStore& index, const Keys& keep, Time now)
{
    const std::optional<std::string> storeUUID = currentEventStore(journal);
    if (!storeUUID)
        return std::nullopt;
    // Ends as the lowest first ID among the current store's coverage rows: rows from 500 and from
    // 300 give 300. It stays empty if that store has no rows, and rows of other stores don't
    // count.
    std::optional<std::uint64_t> prunedThrough;
    for (const JournalCoverage& row : JournalStore::coverageRows(journal.lock())) {
        if (row.storeUUID == storeUUID)
            prunedThrough = std::min(row.fromID, prunedThrough.value_or(row.fromID));
    }
    return index.unusedBackupRows(keep, *storeUUID, prunedThrough, epochKey(now - staleAfter));
}

std::int64_t JournalRetention::pruneBackupRows(
    JournalStore& journal, ChangeIndexStore& index, const std::optional<Keys>& keep, Time now)
{
    // Without keys to keep, no row would be protected, so nothing is deleted.
    if (!keep || keep->empty())
        return 0;
    const auto stale = staleBackupRows(journal, index, *keep, now);
    return stale ? index.deleteBackupRows(*stale) : 0;
}

std::optional<JournalRetention::Keys> JournalRetention::backupKeys(const std::vector<Time>& dates)
{
    // No dates give no keys at all rather than an empty set; pruneBackupRows deletes nothing for
    // either.
    if (dates.empty())
        return std::nullopt;
    Keys keys;
    for (const Time date : dates)
        keys.insert(epochKey(date));
    return keys;
}

} // namespace corvane
