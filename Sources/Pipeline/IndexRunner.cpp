/*
 * Decides at each check whether the index needs a run, and then carries it out or puts it off.
 * check() reads the head of the backup list, asks whether there is anything to do, then whether
 * something stands in the way, and enters run() with the index lock held. What comes of it goes
 * into one locked State, which other threads can copy while a run is going on, and whose retry
 * fields steer the later checks. The two times since when the runner has been waiting lie outside
 * that State; they are used only under `runLock_`.
 */
#include "Sources/Pipeline/IndexRunner.h"

#include "Sources/Pipeline/IndexRun.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <utility>

namespace corvane {

using platform::Time;
using Kind = IndexDeferral::Kind;
using Outcome = IndexRunner::Outcome;

namespace {

Outcome deferred(const IndexDeferral& deferral) { return {Outcome::Kind::deferred, deferral}; }

} // namespace

Outcome IndexRunner::check(
    const std::function<std::optional<std::string>()>& blocker, const platform::Action& beforeRun)
{
    const std::lock_guard guard(runLock_);
    BackupListHead head;
    try {
        head = services_.listCheck();
    } catch (const ChangeIndexStore::StoreError& error) {
        // The type of the exception picks the deferral: a store error means an unreadable index,
        // any other is put down to missing Full Disk Access.
        return putOff({{.kind = Kind::indexUnreadable, .message = error.what()}}, PipelineLogLevel::error);
    } catch (const std::exception& error) {
        return missPreferences(error.what());
    }
    noteListHead(head);
    const Time now = services_.now();
    // These two tests come before the blocker is asked, so a check with nothing to do neither
    // calls it nor starts a wait.
    if (isUpToDate(head))
        return decide({Outcome::Kind::upToDate}, now);
    if (const std::optional<Time> until = backsOffUntil(head.latest, now))
        return decide(deferred({.kind = Kind::backingOff, .until = *until}), now);

    // Each obstacle is looked for only if the one before is absent, so the wait for a blocker
    // doesn't begin while a backup still holds up the run. The lock comes last, since an obstacle
    // found after it would leave it held.
    std::optional<Obstacle> obstacle = runningBackup(now);
    if (!obstacle)
        obstacle = blockage(blocker(), now);
    if (!obstacle)
        obstacle = lockIndex();
    if (obstacle)
        return putOff(*obstacle, PipelineLogLevel::info);
    // lockIndex() has already taken the lock; the guard adopts it and releases it on every way
    // out, exceptions included.
    const std::lock_guard indexGuard(*services_.indexLock, std::adopt_lock);
    return run(head, beforeRun);
}

// MARK: Whether there is something to do

Outcome IndexRunner::missPreferences(const std::string& error)
{
    const bool wasKnown = state_.with([](State& state) {
        state.deferred = Deferral{.kind = Kind::noFullDiskAccess};
        state.waitingFor = Wait::fullDiskAccess;
        state.waitEndsBy.reset();
        // Before the first check the value is absent, which doesn't equal false, so the first
        // failure is logged. Repeated ones are silent until access has been back in between.
        return std::exchange(state.fullDiskAccess, false) == false;
    });
    if (!wasKnown)
        services_.log(
            PipelineLogLevel::error, {"index: can't read the Time Machine preferences (", error,
                                         "); without Full Disk Access the index doesn't run. Recording continues."});
    return deferred({.kind = Kind::noFullDiskAccess});
}

void IndexRunner::noteListHead(const BackupListHead& head)
{
    const bool wasUnreadable = state_.with([&head](State& state) {
        state.latestBackup = head.latest;
        // The list check got through, so this deferral is out of date. It must go here, because a
        // check that finds nothing to do wouldn't clear it.
        if (state.deferred && state.deferred->kind == Kind::indexUnreadable) {
            state.deferred.reset();
            state.waitingFor.reset();
        }
        return std::exchange(state.fullDiskAccess, true) == false;
    });
    if (wasUnreadable)
        services_.log(PipelineLogLevel::notice, {"index: the Time Machine preferences are readable again"});
}

bool IndexRunner::isUpToDate(const BackupListHead& head) const
{
    if (!head.latest)
        return true;
    const State state = this->state();
    // The signatures count only if both are there; otherwise the date of the newest backup decides
    // alone. With the same date but another signature the index runs again.
    return head.latest == state.lastIndexedBackup &&
           (!head.signature || !state.lastIndexedSignature || head.signature == state.lastIndexedSignature);
}

std::optional<Time> IndexRunner::backsOffUntil(const std::optional<Time>& latest, Time now) const
{
    const State state = this->state();
    // The back-off belongs to one newest backup: as soon as another appears, the run is tried
    // without delay.
    if (!state.retryAt || state.retryBackup != latest || now >= *state.retryAt)
        return std::nullopt;
    // A retry is set at most `retryMax` after the start of a run, so a longer distance shows that
    // the clock went back. With 14,400 s, a retry 20,000 s ahead is ignored instead of waited for.
    const bool clockWasSetBack = *state.retryAt - now > services_.retryMax;
    return clockWasSetBack ? std::nullopt : state.retryAt;
}

Outcome IndexRunner::decide(Outcome outcome, Time now)
{
    state_.with([now](State& state) { state.lastCheck = now; });
    return outcome;
}

// MARK: What speaks against a run

std::optional<IndexRunner::Obstacle> IndexRunner::runningBackup(Time now)
{
    if (!services_.activity->isBackupRunning()) {
        waitingForBackupSince_.reset();
        return std::nullopt;
    }
    const Time since = waitingForBackupSince_.value_or(now);
    waitingForBackupSince_ = since;
    // With 1800 s, a backup first seen at 0 defers the checks before 1800, and from then on the
    // index runs beside it. The start of the wait is kept until a check finds no backup running,
    // so no second wait begins for the same one.
    if (now - since >= services_.maxBackupWait)
        return std::nullopt;
    return Obstacle{{.kind = Kind::backupRunning}, Wait::backup, since + services_.maxBackupWait};
}

std::optional<IndexRunner::Obstacle> IndexRunner::blockage(const std::optional<std::string>& reason, Time now)
{
    if (!reason) {
        waitingForBlockerSince_.reset();
        return std::nullopt;
    }
    const Time since = waitingForBlockerSince_.value_or(now);
    // The start is kept even if the reason changes, so blockers that take turns share one time
    // limit.
    waitingForBlockerSince_ = since;
    const Deferral blocked{.kind = Kind::blocked, .message = *reason};
    if (now - since < services_.maxBlockerWait)
        return Obstacle{blocked, Wait::blocker, since + services_.maxBlockerWait};
    // Logged once per wait: the deferral still in the state is this blocker's, and either run()
    // clears it or the next obstacle replaces it.
    if (state().deferred == blocked)
        services_.log(
            PipelineLogLevel::notice, {"index: waited ", static_cast<std::int64_t>(services_.maxBlockerWait / 60),
                                          " min for: ", *reason, "; running anyway"});
    return std::nullopt;
}

std::optional<IndexRunner::Obstacle> IndexRunner::lockIndex()
{
    try {
        if (services_.indexLock->lock())
            return std::nullopt;
        // A lock held elsewhere is worth waiting for, while an error in locking names no wait.
        return Obstacle{{.kind = Kind::indexLocked}, Wait::indexLock};
    } catch (const std::exception& error) {
        return Obstacle{{.kind = Kind::lockFailed, .message = error.what()}};
    }
}

Outcome IndexRunner::putOff(const Obstacle& obstacle, PipelineLogLevel level)
{
    const bool isNew = state_.with([&, now = services_.now()](State& state) {
        state.waitingFor = obstacle.waitingFor;
        state.waitEndsBy = obstacle.waitEndsBy;
        state.lastCheck = now;
        // The comparison covers the message too, so an obstacle that lasts over many checks is
        // logged once and a new reason is logged again.
        return std::exchange(state.deferred, obstacle.deferral) != obstacle.deferral;
    });
    if (isNew)
        services_.log(level, {"index: waiting: ", obstacle.deferral.description()});
    return deferred(obstacle.deferral);
}

// MARK: Running

Outcome IndexRunner::run(const BackupListHead& head, const platform::Action& beforeRun)
{
    beforeRun();
    const Time start = services_.now();
    // The callback dereferences `running`, which is set only below. That works because the
    // constructor merely stores the callback and perform() is the first to call it.
    IndexRun run(services_, start, [this](std::int64_t done, std::int64_t total) {
        state_.with([=](State& state) {
            state.running->done = done;
            state.running->total = total;
        });
    });
    state_.with([&](State& state) {
        state.deferred.reset();
        state.waitingFor.reset();
        state.waitEndsBy.reset();
        state.scopes = run.scopes();
        state.running = RunProgress{.startedAt = start};
        state.lastCheck = start;
    });
    try {
        return finish(run.perform(head.signature), head, start);
    } catch (const std::exception& error) {
        return failToReadBackups(error.what(), head, start);
    }
}

Outcome IndexRunner::finish(const IndexRunResult& result, const BackupListHead& head, Time start)
{
    if (!services_.store->truncateWAL())
        services_.log(
            PipelineLogLevel::debug, {"index: the WAL wasn't truncated (busy); its size limit shrinks it later"});
    const bool hasFailed = !result.errors.empty();
    const std::string errors = result.errorText();
    const double seconds = services_.now() - start;
    // All fields change under one lock, so a copy of the state doesn't mix two runs.
    const bool isKnownFailure = state_.with([&](State& state) {
        ++state.runs;
        state.lastRun = start;
        state.lastRunSeconds = seconds;
        state.heldDestinations = result.heldDestinations;
        state.heldDisks = result.heldDisks;
        state.lastSummary = result.summary.text();
        state.lastRunBackups = result.completeBackups;
        state.behindSince = result.behindSince;
        state.listReplaced = result.listReplaced;
        state.listEndsEarly = result.listEndsEarly;
        state.running.reset();
        if (hasFailed) {
            countFailure(state, head.latest, start);
            // The same error text as last time marks the failure as known: it still counts towards
            // the back-off but isn't logged again.
            return std::exchange(state.lastError, errors) == errors;
        }
        accept(state, result, head, start);
        return false;
    });
    if (!isKnownFailure) {
        services_.log(PipelineLogLevel::info, {"index: ", result.summary});
        for (const LogText& error : result.errors)
            services_.log(PipelineLogLevel::error, {"index: ", error});
    }
    return hasFailed ? Outcome{Outcome::Kind::failed, std::nullopt, errors} : Outcome{Outcome::Kind::ran};
}

// Only here do the indexed backup and signature move on. After a failure they stay behind, so
// isUpToDate() still finds work to do and the back-off alone spaces the attempts. The signature
// comes from the result, not from the head, because accepting the destinations may have renewed
// it.
void IndexRunner::accept(State& state, const IndexRunResult& result, const BackupListHead& head, Time start)
{
    state.lastError.reset();
    state.lastIndexedBackup = head.latest;
    state.lastIndexedSignature = result.signature;
    state.lastAcceptedRun = start;
    state.lastAcceptedList = result.list;
    state.lastAcceptedKeys = result.listedKeys;
    state.consecutiveFailures = 0;
    state.retryAt.reset();
    state.retryBackup.reset();
    state.retryFailures = 0;
}

// There is no result to store, so the figures of the last completed run stay. `running` must be
// cleared all the same, or the state would go on showing a run.
Outcome IndexRunner::failToReadBackups(const std::string& error, const BackupListHead& head, Time start)
{
    const std::string message = "index: reading the backups failed: " + error;
    const bool isKnown = state_.with([&](State& state) {
        state.listReplaced = false;
        state.listEndsEarly = false;
        state.running.reset();
        countFailure(state, head.latest, start);
        return std::exchange(state.lastError, message) == message;
    });
    if (!isKnown)
        services_.log(PipelineLogLevel::error, {message});
    return {Outcome::Kind::failed, std::nullopt, message};
}

void IndexRunner::countFailure(State& state, const std::optional<Time>& latest, Time start) const
{
    ++state.consecutiveFailures;
    state.lastFailure = start;
    // Counted per newest backup: a new one starts again at 1, while `consecutiveFailures` goes on.
    state.retryFailures = state.retryBackup == latest ? state.retryFailures + 1 : 1;
    state.retryBackup = latest;
    // The exponent ends at 30, however long the failures last, which keeps the power of two small
    // enough for the cap below to work on.
    const auto doublings = static_cast<int>(std::min<std::int64_t>(state.retryFailures, 31) - 1);
    // With 300 s and a cap of 14,400 s, the delays are 300, 600, 1200 and so on; the sixth is 9600
    // and the seventh, 19,200, is capped. They count from the start of the run, so a first failure
    // after 400 s may be retried at the next check.
    state.retryAt = start + std::min(std::ldexp(services_.retryBase, doublings), services_.retryMax);
}

} // namespace corvane
