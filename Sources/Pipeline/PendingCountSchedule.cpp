/*
 * Goes through a fixed chain of checks and gives the first reason to wait, or nothing if a count
 * should start. States in which no count may run come first, then the comparison of the present
 * key with that of the last count, and last a time limit that grows with the cost of counting. No
 * state is kept here: the caller remembers the last key, time and cost and passes them in.
 */
#include "Sources/Pipeline/PendingCountSchedule.h"

#include <algorithm>

namespace corvane {

using platform::Time;

namespace {

constexpr double launchGrace = 900; // in which the first indexing run is waited for
constexpr double minimumInterval = 300;
constexpr double costFactor = 100; // a count takes at most a hundredth of the time

// A status read more than 150 s ago, or without a time of reading, does not hold up a count.
bool isBackupRunning(const PipelineStatus& status, Time now)
{
    return status.backup && status.backup->running && status.backupReadAt &&
           now - *status.backupReadAt <= PendingCountSchedule::runningBackupFreshness;
}

// A failed run ends the wait as well as a successful one. Without a start time the grace period
// does not run out.
bool awaitsFirstIndexRun(const PipelineStatus& status, Time now)
{
    return !status.index.lastRun && !status.index.lastFailure &&
           (!status.startedAt || now - *status.startedAt < launchGrace);
}

} // namespace

PendingCountSchedule::Key PendingCountSchedule::Key::of(const PipelineStatus& status)
{
    return {.latestBackup = status.index.latestBackup,
        .indexedBackup = status.index.lastIndexedBackup,
        .indexRun = status.index.lastRun,
        .events = status.recorder.events,
        .drops = status.recorder.drops,
        .gapFill = status.recorder.lastGapFillAt};
}

bool PendingCountSchedule::Key::backupsDiffer(const std::optional<Key>& last) const
{
    // Without a last key the comparison is with an empty one, so any of the three times that is
    // set makes a difference.
    const Key other = last.value_or(Key());
    return latestBackup != other.latestBackup || indexedBackup != other.indexedBackup || indexRun != other.indexRun;
}

std::optional<PendingCountSchedule::Reason> PendingCountSchedule::decide(
    const std::optional<PipelineStatus>& status, const Context& context, Time now)
{
    if (!status)
        return Reason::noPipeline;
    if (!context.timeMachineReadable)
        return Reason::timeMachineUnreadable;
    if (isBackupRunning(*status, now))
        return Reason::backupRunning;
    if (context.windowOpen)
        return Reason::windowOpen;
    if (status->index.running || status->recorder.fill)
        return Reason::indexBusy;
    if (awaitsFirstIndexRun(*status, now))
        return Reason::launchNotIndexed;

    const Key key = Key::of(*status);
    // Stands before the comparison of the keys, since changed overrides need a new count even if
    // the pipeline's data are the same.
    if (context.overridesChanged)
        return std::nullopt;
    if (key == context.lastKey)
        return Reason::unchanged;
    const bool gapWasFilled = key.gapFill != (context.lastKey ? context.lastKey->gapFill : std::nullopt);
    if (key.backupsDiffer(context.lastKey) || (context.shownMayBeIncomplete && gapWasFilled) || !context.lastCount)
        return std::nullopt;
    // A last count of 10 s allows the next after 1000 s; one of 2 s would give 200 s, so the
    // minimum of 300 s holds. A last count in the future means that the clock was set back, and
    // counts as due.
    if (now < *context.lastCount ||
        now - *context.lastCount >= std::max(costFactor * context.lastCost, minimumInterval))
        return std::nullopt;
    return Reason::notDue;
}

bool PendingCountSchedule::riskCountDue(
    const std::optional<RiskCount>& last, const std::optional<Time>& indexRun, bool overridesChanged, Time now)
{
    return !last || now < last->at || now - last->at >= riskCountMaxAge || last->indexRun != indexRun ||
           overridesChanged;
}

} // namespace corvane
