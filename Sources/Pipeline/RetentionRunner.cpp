/*
 * Runs one retention pass over the journal: it checks that a pass is due and that the journal
 * belongs to the live event store, takes the index lock, gathers the rules, prunes, and then
 * cleans up backup rows. The outcome goes into state_ and the log. A failure is turned into a
 * noted error and an empty result, so callers see no exception from the pruning itself.
 */
#include "Sources/Pipeline/RetentionRunner.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Base/LogSeconds.h"
#include "Sources/Journal/Store/JournalMeta.h"

#include <exception>
#include <mutex>
#include <utility>

namespace corvane {

using platform::concat;
using platform::Time;
using Report = JournalRetention::Report;

namespace {

std::string summary(const Report& report)
{
    std::vector<std::string> ranges;
    for (const EventRange& range : report.plan.ranges)
        ranges.push_back(range.description());
    // The megabytes are cut by integer division: 2,500,000 bytes show as 2, and 999,999 as 0.
    return concat("deleted ", report.events, " events, ", report.nodes, " nodes, ", report.coverageRows,
        " coverage row(s) changed, ", report.givenUpSetsNoted, " set(s) given up, ", report.vacuumedBytes / 1'000'000,
        " MB given back; ranges ", ranges.empty() ? "none" : platform::join(ranges, " "), " (",
        logSeconds(report.seconds), ")");
}

} // namespace

std::optional<Report> RetentionRunner::run()
{
    const Time now = services_.now();
    const auto liveHead = [source = services_.source] { return source->currentEventID(); };
    // The store is compared only when a pass is due, because a mismatch is noted as an error and
    // sets lastRun.
    if (!JournalRetention::isDue(*services_.journal, now, liveHead) || !isOfLiveStore(now))
        return std::nullopt;
    try {
        // A busy index leaves state_ untouched, so nothing counts as run or failed.
        if (!services_.indexLock->lock())
            return std::nullopt;
        // The lock is already held here; the guard adopts it to release it on every way out,
        // exceptions included.
        const std::lock_guard indexGuard(*services_.indexLock, std::adopt_lock);
        const JournalRetention::Rules rules = this->rules(now);
        Report report = JournalRetention::prune(
            *services_.journal, *services_.index, rules, {.liveHead = liveHead, .pause = services_.pause});

        // The rows are cleaned up after the prune, since a row is stale only once the journal has
        // no events for it.
        std::string text = cleanUpBackupRows(rules.listedKeys, now) + summary(report);
        if (report.storePurge) {
            if (const auto purge = JournalRetention::purgeSummary(*report.storePurge))
                text = concat("purged ", *purge, "; ", text);
        }
        // Clearing lastError also means that the same error is logged again if it returns after a
        // good pass.
        state_.with([&](State& state) {
            state.lastRun = now;
            state.lastSummary = text;
            state.lastError.reset();
        });
        services_.log(PipelineLogLevel::info, {"retention: ", text});
        for (const std::string& note : report.plan.notes) {
            // The prefix must match the notes that belowOldest writes in the plan; if either text
            // changes, these notes drop to the debug level.
            const bool isOnOldest = note.starts_with("below the oldest listed backup");
            services_.log(isOnOldest ? PipelineLogLevel::info : PipelineLogLevel::debug, {"retention: ", note});
        }
        return report;
    } catch (const std::exception& error) {
        noteError(now, error.what());
        return std::nullopt;
    }
}

// Event IDs of different stores can't be compared, so a plan made for one must not delete from the
// other. A missing stored UUID counts as a mismatch, even when the live one is missing too.
bool RetentionRunner::isOfLiveStore(Time now)
{
    const std::optional<std::string> stored = services_.journal->metaValue(JournalMeta::storeUUIDKey);
    const std::optional<std::string> live = services_.source->storeUUID();
    if (stored && stored == live)
        return true;
    noteError(now, concat("the journal's FSEvents store (", stored.value_or("none"), ") is not the live one (",
                       live.value_or("?"), "); not pruning"));
    return false;
}

// An unreadable list doesn't stop the pass. It leaves listedKeys empty, and the plan then keeps
// what depends on the list, such as the events below the oldest backup.
JournalRetention::Rules RetentionRunner::rules(Time now) const
{
    JournalRetention::Rules rules{.now = now, .minimumAge = services_.minimumAge, .appHorizon = services_.appHorizon};
    std::string problem = "Time Machine's backup list can't be read";
    try {
        const MergedBackupList list = services_.backupList();
        rules.listedKeys = JournalRetention::backupKeys(MergedBackupList::dates(list.points));
        rules.destinations = list.destinationCount;
        rules.isMerged = list.isMerged;
    } catch (const ChangeIndexStore::StoreError&) {
        problem = "the index's own tables (the destinations' held backups) can't be read";
    } catch (const std::exception&) {
        // It is said below.
    }
    if (!rules.listedKeys)
        services_.log(PipelineLogLevel::info, {"retention: ", problem, "; given up without its checks"});
    return rules;
}

/// What there is to say of it in the summary.
std::string RetentionRunner::cleanUpBackupRows(const std::optional<Keys>& listed, Time now)
{
    // Both key sets are needed, because a backup missing from one of them could still be in use by
    // the other side.
    const SharedOptional<Keys> accepted = services_.lastAcceptedKeys();
    if (!listed || !accepted)
        return {};
    // Rows are kept for the union: with 10 and 20 listed and 20 and 30 accepted, 10, 20 and 30
    // stay. The same union is stored as what counted as listed.
    Keys keep = *listed;
    keep.insert(accepted->begin(), accepted->end());
    try {
        const std::int64_t count = JournalRetention::pruneBackupRows(*services_.journal, *services_.index, keep, now);
        state_.with([&](State& state) {
            state.lastBackupsCleanup = now;
            state.lastBackupsCleanupListed = keep;
        });
        return count > 0 ? concat(count, " backup row(s) cleaned up; ") : "";
    } catch (const std::exception& error) {
        // The prune is done by now, so this failure becomes part of the summary and doesn't fail
        // the pass.
        services_.log(PipelineLogLevel::error,
            {"retention: cleaning up the backup rows failed, tried again with the next prune: ", error.what()});
        return concat("backup rows not cleaned up (", error.what(), "); ");
    }
}

void RetentionRunner::noteError(Time now, const std::string& error)
{
    const bool isKnown = state_.with([&](State& state) {
        state.lastRun = now;
        // The exchange stores the new error and compares the old one with it, so an error that
        // repeats on each pass is logged once.
        return std::exchange(state.lastError, error) == error;
    });
    if (!isKnown)
        services_.log(PipelineLogLevel::error, {"retention: ", error});
}

} // namespace corvane
