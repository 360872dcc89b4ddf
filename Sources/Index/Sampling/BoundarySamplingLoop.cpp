/*
 * Takes samples in a chain of scheduled steps: step() answers a delay, and schedule() uses it for
 * the next step, until stop() or the end of the loop object breaks the chain. A step samples,
 * notes the outcome or the failure in state_, and prunes after a sample that found no backup
 * running. Callers of state() share state_ with the steps, so it is touched under lock_, while
 * sampling, pruning and the error handler run without that lock.
 */
#include "Sources/Index/Sampling/BoundarySamplingLoop.h"

#include <utility>

namespace corvane {

using platform::Time;

BoundarySamplingLoop::BoundarySamplingLoop(BoundarySampler sampler, std::shared_ptr<SamplingScheduler> scheduler,
    platform::Clock now, std::optional<SamplePruning> pruning, bool preventsAppNap, ErrorHandler onError)
    : sampler_(std::move(sampler)),
      scheduler_(std::move(scheduler)),
      now_(std::move(now)),
      pruning_(std::move(pruning)),
      preventsAppNap_(preventsAppNap),
      onError_(std::move(onError))
{}

void BoundarySamplingLoop::start()
{
    {
        const std::lock_guard guard(lock_);
        if (std::exchange(isStarted_, true) || isStopped_)
            return;
        if (preventsAppNap_)
            activity_.emplace("Sampling FSEvents positions for Time Machine backup boundaries");
    }
    // Called after the guard is gone: the scheduled work takes lock_ too, and the mutex is not
    // recursive.
    schedule(0);
}

void BoundarySamplingLoop::stop()
{
    const std::lock_guard guard(lock_);
    isStopped_ = true;
    activity_.reset();
}

BoundarySamplingLoop::State BoundarySamplingLoop::state() const
{
    const std::lock_guard guard(lock_);
    return state_;
}

void BoundarySamplingLoop::schedule(double after)
{
    // Waiting work holds the loop weakly and so doesn't keep it alive; the shared pointer taken
    // here does, for the length of the step. A step that overlaps stop() still schedules once
    // more, and that work finds isStopped_ set and ends the chain.
    scheduler_->schedule(after, [weak = weak_from_this()] {
        const std::shared_ptr<BoundarySamplingLoop> loop = weak.lock();
        const auto isStopped = [&] {
            const std::lock_guard guard(loop->lock_);
            return loop->isStopped_;
        };
        if (loop && !isStopped())
            loop->schedule(loop->step());
    });
}

/// Answers the seconds until the next one.
double BoundarySamplingLoop::step()
{
    const Time at = now_();
    // Stays in force when sampling throws, so the chain goes on at the idle pace after a failure.
    double delay = sampler_.idleInterval;
    bool mayPrune = false;
    try {
        const BoundarySampler::Outcome outcome = sampler_.sample(now_);
        const std::optional<BackupActivity::Reading> reading = sampler_.activity->last();
        delay = noteSample(outcome, reading ? std::optional(reading->status) : std::nullopt, at);
        mayPrune = !outcome.backupRunning;
    } catch (const std::exception& error) {
        // noteFailure has released lock_ before the handler runs, so the handler may call state().
        onError_(error, noteFailure(error.what()));
    }
    {
        const std::lock_guard guard(lock_);
        ++state_.steps;
        state_.lastStep = at;
    }
    if (mayPrune)
        pruneIfDue(at);
    return delay;
}

double BoundarySamplingLoop::noteSample(
    const BoundarySampler::Outcome& outcome, const std::optional<TMStatus>& status, Time at)
{
    const std::lock_guard guard(lock_);
    state_.backupRunning = outcome.backupRunning;
    state_.noStoreUUID = !outcome.wrote;
    state_.samplesWritten += outcome.wrote;
    state_.consecutiveErrors = 0;
    state_.lastError = std::nullopt;
    if (!outcome.backupRunning) {
        state_.runningSince = state_.afterSnapshotSince = std::nullopt;
        state_.destinationID = std::nullopt;
        return sampler_.idleInterval;
    }

    const std::optional<std::string> phase = status ? status->backupPhase : std::nullopt;
    const std::optional<std::string> destinationID = status ? status->destinationID : std::nullopt;
    const bool isAfterSnapshot = phase && BoundarySampler::isAfterSnapshot(*phase);
    // A phase that is not after the snapshot, once one after it was seen, can't belong to the same
    // backup. With afterSnapshotSince at 100 and such a phase at 160, both times are cleared and
    // runningSince becomes 160. A status without a phase resets nothing here.
    const bool isBeforeSnapshotAgain = state_.afterSnapshotSince && phase && !isAfterSnapshot;
    const bool isElsewhere = destinationID && state_.destinationID && destinationID != state_.destinationID;
    if (isBeforeSnapshotAgain || isElsewhere) // another backup has followed at once
        state_.runningSince = state_.afterSnapshotSince = std::nullopt;
    if (destinationID)
        state_.destinationID = destinationID;
    if (!state_.runningSince)
        state_.runningSince = at;
    if (!state_.afterSnapshotSince && isAfterSnapshot)
        state_.afterSnapshotSince = at;
    return sampler_.nextInterval(true, state_.runningSince, state_.afterSnapshotSince, at);
}

/// Answers whether the step before failed for the same reason.
bool BoundarySamplingLoop::noteFailure(const std::string& text)
{
    const std::lock_guard guard(lock_);
    ++state_.consecutiveErrors;
    // The old text is compared while the new one takes its place. Failures "A", "A", "B" answer
    // false, true, false; a good sample clears lastError, so the next "A" answers false again.
    return std::exchange(state_.lastError, text) == text;
}

void BoundarySamplingLoop::pruneIfDue(Time at)
{
    const std::optional<Time> lastPrune = state().lastPrune;
    if (!pruning_ || (lastPrune && at - *lastPrune < pruning_->interval))
        return;
    const auto note = [&](std::int64_t pruned, std::optional<std::string> error) {
        const std::lock_guard guard(lock_);
        // Set after a failed prune too, so the next try waits a full interval. With an interval of
        // 3600 and a prune at 1000, a step at 4599 returns early and one at 4600 prunes.
        state_.lastPrune = at;
        state_.lastPruneError = std::move(error);
        state_.samplesPruned += pruned;
    };
    try {
        note(pruning_->prune(at), std::nullopt);
    } catch (const std::exception& error) {
        note(0, error.what());
        onError_(error, false);
    }
}

} // namespace corvane
