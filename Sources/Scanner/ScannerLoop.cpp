/*
 * Runs the scanner's thread: `run` repeats `workOrWait`, which either refreshes the status during
 * the start delay or takes one `step`. A step first passes `checkMayWork` (file lock, suspension,
 * gates), then `decide` collects the backup list and the index records in a `Listed`, `plan` turns
 * them into pairs, and `work` picks a single job. The job's outcome says how long to sleep;
 * without seconds the next step follows at once. Plans are made anew in each step that gets that
 * far, so the stored pairs are matched against the present list and index each time.
 */
#include "Sources/Scanner/ScannerLoop.h"

#include "Platform/Foundation/Text.h"
#include "Platform/Threads/Thread.h"
#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/EpochKey.h"
#include "Sources/Base/JournalPath.h"

#include <algorithm>
#include <utility>

namespace corvane {

using Fields = ScannerState::Fields;
using ManualState = ManualScanStatus::State;
using PairKeys = BackfillPlan::PairKeys;
using PairScan = BackupScanStore::PairScan;
using ShownFrom = ScanProgress::Destination;
using ShownStore = ScanProgress::Store;

// The parts are handed references to one another, and members are initialized in the order of
// their declaration. A part must therefore be declared after those it is given.
ScannerLoop::ScannerLoop(BackupScannerConfiguration configuration, ScannerServices services)
    : context_(std::make_shared<ScannerContext>(std::move(configuration), std::move(services))),
      userScans_(std::make_shared<UserScans>(context_)),
      destination_(*context_),
      progress_(*context_, destination_),
      backups_(*context_),
      ejects_(*context_, backups_),
      failures_(*context_),
      opening_(*context_, backups_, destination_, *userScans_, failures_),
      saving_(*context_, *userScans_),
      skippedFolders_(*context_),
      suspension_(*context_),
      checks_(*context_, backups_, opening_, skippedFolders_, suspension_),
      checksCleanup_(*context_)
{}

// MARK: The thread

void ScannerLoop::run()
{
    platform::yieldDisk();
    ScannerContext& context = *context_;
    const BackupScannerConfiguration& configuration = context.configuration;
    const platform::Time automaticFrom = context.now() + configuration.startDelay;
    // `waitsForAutomaticStart` reads this. Until it is set, no start delay applies.
    context.state.update([&](Fields& fields) { fields.automaticFrom = automaticFrom; });

    while (!context.state.read([](const Fields& fields) { return fields.isStopped; })) {
        try {
            workOrWait(automaticFrom);
        } catch (const std::exception& error) {
            noteFailure(error);
            // Failures of a step are handled in `step`; this catches the rest, such as one from
            // closing backups. The pause keeps a lasting failure from spinning the loop.
            context.state.sleep(configuration.retryDelay);
        }
    }
    // Has its own handler, so that a failed cleanup still lets the lock go, shows the stopped
    // phase and signals the end.
    try {
        end();
    } catch (const std::exception& error) {
        noteFailure(error);
    }
    if (context.services.fileLock)
        context.services.fileLock->unlock();
    context.state.setPhase(Phase::stopped);
    // Comes last, so that whoever waits for it finds the lock released and the phase set.
    hasEnded.signal();
}

void ScannerLoop::workOrWait(platform::Time automaticFrom)
{
    ScannerContext& context = *context_;
    if (context.waitsForAutomaticStart()) {
        DatalessFlag::withoutMaterializing([&] {
            release();
            refreshBeforeStart();
        });
        // With 5 seconds of the delay left and a refresh interval of 30, it sleeps 5, so the start
        // isn't late.
        return sleep(std::min(context.configuration.startRefresh, automaticFrom - context.now()));
    }
    const ScannerOutcome outcome = DatalessFlag::withoutMaterializing([&] { return step(); });
    // Without a wait the backups stay open for the next step. They are closed only when the
    // scanner is about to pause.
    if (!outcome.seconds)
        return;
    backups_.closeAll();
    noteLetGo();
    context.state.update([](Fields& fields) {
        // `noteLetGo` has set `hasLetGo` once everything was closed and ejected. Taking it back
        // here ends the "stopping" display and readies the flag for the next Stop.
        if (std::exchange(fields.hasLetGo, false))
            fields.status.manual.stopping = false;
    });
    // If a user's scan has ended within the start delay, the next pass goes to the refresh branch
    // at once, which has its own sleep.
    if (!context.waitsForAutomaticStart())
        sleep(*outcome.seconds);
}

void ScannerLoop::noteFailure(const std::exception& error)
{
    const LogText text = errorText(error);
    context_->log(PipelineLogLevel::error, {"backfill: ", text});
    context_->recordError(text.text());
}

void ScannerLoop::sleep(double seconds)
{
    // A due eject cuts the sleep short: with 300 seconds asked for and a retry in 20, it sleeps
    // 20.
    context_->state.sleep(std::min(seconds, ejects_.untilNextRetry().value_or(seconds)));
}

void ScannerLoop::end()
{
    // Open files would keep a volume busy, so the backups are closed before the ejects.
    backups_.closeAll();
    userScans_->end({"quit"});
    ejects_.ejectPending();
    if (context_->services.onStop)
        context_->services.onStop();
}

void ScannerLoop::release()
{
    // A session that began after Stop needs the backups again, so then they aren't closed for the
    // sake of the old one.
    const bool letsGo = context_->state.read(
        [](const Fields& fields) { return fields.status.manual.stopping && !fields.hasLetGo && !fields.session; });
    if (letsGo && !backups_.isEmpty()) {
        backups_.closeAll();
        backups_.forgetKept();
    }
    // Runs whether or not a Stop is under way, so ejects that failed before get their retries here
    // too.
    ejects_.ejectPending();
    ejects_.retryDue();
    noteLetGo();
}

void ScannerLoop::noteLetGo()
{
    // Stop is complete only with no open backup, no new session and no eject left to do. The
    // exchange makes the update return true just the first time, so the message is logged once for
    // each Stop.
    const bool isNew = backups_.isEmpty() && context_->state.update([](Fields& fields) {
        if (!fields.status.manual.stopping || fields.session || !fields.pendingEjects.empty())
            return false;
        return !std::exchange(fields.hasLetGo, true);
    });
    if (isNew)
        context_->log(PipelineLogLevel::notice, {"backfill: the scanner has let go after Stop"});
}

bool ScannerLoop::timeMachineMountsBackups() const
{
    // With `manualOnly` the mounter isn't asked at all.
    return !context_->configuration.manualOnly && context_->services.mounter->timeMachineMountsBackups();
}

bool ScannerLoop::waitsForUser(const ScanBackupList& list, bool isMounted) const
{
    return context_->configuration.manualOnly || (list.isNetwork && !isMounted);
}

// MARK: Before the scanner begins by itself

void ScannerLoop::refreshBeforeStart()
{
    ScannerState& state = context_->state;
    // The file lock may not be held yet, so the store is only read here: `false` and `readOnly` go
    // together.
    const DestinationCheck::Result checked = destination_.run(false);
    if (!checked.list) {
        if (checked.blocked == Phase::noBackupList)
            progress_.showStored(ShownFrom::isChecked, ShownStore::readOnly);
        else
            state.update([](Fields& fields) { fields.status.progress.reset(); });
        // Of the reasons for a missing list, only several destinations get a phase of their own
        // here; otherwise the scanner still counts as starting.
        return state.setPhase(
            checked.blocked == Phase::severalDestinations ? Phase::severalDestinations : Phase::starting);
    }
    const bool isSuspended = suspension_.isSuspended();
    // A suspended build makes no plan, and its status falls back to the stored progress.
    const std::optional<BackfillPlan::Progress> progress = isSuspended ? std::nullopt : progress_.plan(*checked.list);
    if (!progress) {
        progress_.showStored(ShownFrom::isChecked, ShownStore::readOnly);
        return state.setPhase(isSuspended ? Phase::suspended : Phase::starting);
    }
    const bool isMounted = timeMachineMountsBackups();
    Phase phase = Phase::starting;
    if (progress->hasWorkLeft())
        phase = context_->currentGate().value_or(
            waitsForUser(*checked.list, isMounted) ? Phase::waitingForDisk : Phase::starting);
    state.update([&](Fields& fields) {
        fields.status.progress = progress;
        fields.status.timeMachineMountsBackups = isMounted;
        fields.status.setPhase(phase);
    });
}

// MARK: A step

ScannerOutcome ScannerLoop::step()
{
    try {
        if (const std::optional<ScannerOutcome> held = checkMayWork())
            return *held;
        return decide();
    } catch (const std::exception& error) { // of the scan store, as a rule
        noteFailure(error);
        return ScannerOutcome::wait(context_->configuration.retryDelay);
    }
}

std::optional<ScannerOutcome> ScannerLoop::checkMayWork()
{
    ScannerContext& context = *context_;
    const BackupScannerConfiguration& configuration = context.configuration;
    // Comes before any reason to return, so that a Stop is finished and ejects are retried even
    // while the scanner is held up.
    release();
    const bool isMounted = timeMachineMountsBackups();
    context.state.update([&](Fields& fields) {
        ImageEjects::forgetGone(fields, context.services);
        fields.status.timeMachineMountsBackups = isMounted;
    });
    userScans_->checkFirstIndexRun();
    if (context.state.status().manual.state == ManualState::waitingForPower &&
        context.services.conditions->isOnACPower())
        userScans_->connect(false);

    // The lock comes before the suspension check, as that may delete a note from the store.
    // Without the lock the store is only read.
    if (!takeFileLock()) {
        userScans_->end({"another process scans"});
        progress_.showStored(ShownFrom::check, ShownStore::readOnly);
        context.state.setPhase(Phase::otherProcess);
        return ScannerOutcome::wait(configuration.lockRetry);
    }
    if (suspension_.checkIsSuspended()) {
        userScans_->end({"the backfill is suspended after a failed self-check"});
        progress_.showStored(ShownFrom::check, ShownStore::writable);
        context.state.setPhase(Phase::suspended);
        return ScannerOutcome::wait(configuration.idleRecheck);
    }
    // Unlike the two cases above, a gate doesn't end the user's scan here; the scan can go on when
    // the gate lifts.
    if (const std::optional<Phase> gate = context.currentGate()) {
        progress_.showStored(ShownFrom::check, ShownStore::writable);
        context.state.setPhase(*gate);
        return ScannerOutcome::wait(context.gateWait(*gate));
    }
    return std::nullopt;
}

bool ScannerLoop::takeFileLock() const
{
    try {
        // Asked for in every step but released only when `run` ends, so `lock` has to succeed
        // again for a holder. No lock at all counts as taken, a failure as not taken.
        return !context_->services.fileLock || context_->services.fileLock->lock();
    } catch (const std::exception&) {
        return false;
    }
}

ScannerOutcome ScannerLoop::decide()
{
    ScannerContext& context = *context_;
    checksCleanup_.run();
    Listed listed;
    listed.now = context.now();
    DestinationCheck::Result checked = destination_.run(true);
    if (!checked.list)
        return waitForList(checked.blocked.value_or(Phase::noBackupList));
    listed.list = std::move(*checked.list);

    // A session without a destination of its own fits whatever is listed, so only a differing one
    // is ended.
    const bool isOtherDestination = context.state.read([&](const Fields& fields) {
        return fields.session && fields.session->destinationID &&
               fields.session->destinationID != listed.list.destinationID;
    });
    if (isOtherDestination)
        userScans_->end({"the destination changed"});
    if (!context.isIndexReady())
        return waitForIndex(listed.list);
    if (context.waitsForAutomaticStart()) { // the user's scan has ended
        context.state.update([](Fields& fields) { fields.status.clearCurrent(); });
        // The session may have ended during this step, which puts the start delay back in force.
        // Waiting 0 seconds returns to `workOrWait`, which then refreshes instead of scanning.
        return ScannerOutcome::wait(0);
    }

    // `named` looks names up by these keys and throws for one that is absent, so each listed date
    // needs its entry before work is chosen.
    for (const platform::Time date : listed.list.dates)
        listed.names[epochKey(date)] = context.services.names(date);
    listed.keys = listed.list.keys();
    try {
        // All scopes must be read before planning. If one fails, the step waits and leaves the
        // stored pairs alone, as `dropUnplanned` would otherwise judge them by incomplete records.
        for (const std::string& scope : context.configuration.scopes)
            listed.records[scope] = context.services.index->changeSets(scope);
    } catch (const std::exception& error) {
        return waitForReadableIndex(error);
    }
    plan(listed);
    return work(listed);
}

// MARK: Reasons to wait

ScannerOutcome ScannerLoop::waitForList(Phase blocked)
{
    // An unreadable list says nothing against the earlier progress, so that is still shown. Any
    // other block means that the progress may belong to another destination, and it is cleared.
    const bool isUnreadable = blocked == Phase::noBackupList;
    userScans_->end({isUnreadable ? "Time Machine's list can't be read" : "the destination changed"});
    if (isUnreadable)
        progress_.showStored(ShownFrom::isChecked, ShownStore::writable);
    context_->state.update([&](Fields& fields) {
        fields.status.setPhase(blocked);
        if (!isUnreadable)
            fields.status.progress.reset();
    });
    return ScannerOutcome::wait(
        isUnreadable ? context_->configuration.indexRecheck : context_->configuration.idleRecheck);
}

ScannerOutcome ScannerLoop::waitForIndex(const ScanBackupList& list)
{
    ScannerState& state = context_->state;
    // The index may be readable before it is reported ready. Then the progress is current, and a
    // gate or a missing disk can be shown as the nearer reason to wait.
    const std::optional<BackfillPlan::Progress> progress = progress_.plan(list);
    Phase phase = Phase::waitingForIndex;
    if (!progress)
        progress_.showStored(ShownFrom::isChecked, ShownStore::writable);
    else if (progress->hasWorkLeft())
        phase = context_->currentGate().value_or(
            waitsForUser(list, state.status().timeMachineMountsBackups) ? Phase::waitingForDisk : phase);
    const bool isWaitedFor = state.update([&](Fields& fields) {
        if (progress)
            fields.status.progress = progress;
        fields.status.setPhase(phase);
        return fields.status.manual.state == ManualState::waitingForIndex;
    });
    // A user's scan that waits for the index has an interval of its own, apart from the one for
    // background waiting.
    return ScannerOutcome::wait(
        isWaitedFor ? context_->configuration.indexWaitRecheck : context_->configuration.gatedRecheck);
}

ScannerOutcome ScannerLoop::waitForReadableIndex(const std::exception& error)
{
    progress_.showStored(ShownFrom::isChecked, ShownStore::writable);
    context_->state.setPhase(Phase::waitingForIndex);
    // Only logged, not recorded as the status's last error, and the user's scan isn't ended: the
    // index is simply tried again.
    context_->log(
        PipelineLogLevel::notice, {"backfill: the index can't be read (", errorText(error), "); tried again later"});
    return ScannerOutcome::wait(context_->configuration.indexRecheck);
}

ScannerOutcome ScannerLoop::waitForPairs(
    const std::vector<PairScan>& stored, const std::set<PairKeys>& heldBack, platform::Time now)
{
    // Waits for the pair that is free first, but no longer than the cap: with a cap of 3600 and
    // pairs that have 600 and 90 seconds left, the result is 90.
    double wait = context_->configuration.passingBackoffCap;
    for (const PairScan& pair : stored) {
        if (heldBack.count({pair.olderKey, pair.newerKey}) == 0)
            continue;
        failures_.noteStuck(pair);
        wait = std::min(wait, failures_.remainingWait(pair, now).value_or(wait));
    }
    context_->state.setPhase(Phase::waitingForNeighbour);
    return ScannerOutcome::wait(wait);
}

// MARK: Work

void ScannerLoop::plan(Listed& listed)
{
    const std::vector<std::int64_t> keys(listed.keys.begin(), listed.keys.end());
    // Does the work of `ScanProgress::plan` on records already read, so the progress shown and the
    // job chosen rest on the same pairs and the same time.
    listed.planned = BackfillPlan::pairs(keys, listed.records, progress_.horizonStart(listed.now), listed.now);
    const BackfillPlan::Progress progress = BackfillPlan::progress(listed.planned, keys, listed.records);
    context_->state.update([&](Fields& fields) { fields.status.progress = progress; });
    progress_.save(progress);
    if (!progress.hasWorkLeft())
        userScans_->end({"all scanned"});
}

/// A stored walk covers the scopes that there were when it began. For a scope added since, it would look complete and
/// empty.
void ScannerLoop::restartWalksForNewScopes() const
{
    constexpr const char* key = "walkedScopes";
    BackupScanStore& store = *context_->services.store;
    const std::vector<std::string> roots = BackfillPlan::normalizedScopes(context_->configuration.scopes);
    const std::string current = platform::join(roots, "\n");
    const std::optional<std::string> stored = store.metaValue(key);
    // The usual case: the scopes are as noted, and nothing is read or reset.
    if (stored == current)
        return;
    // Without a note there is nothing to compare with, so the present roots stand in for the
    // walked ones.
    const std::vector<std::string> walked = stored ? platform::split(*stored, '\n') : roots;
    const auto wasWalked = [&](const std::string& root) {
        return std::ranges::any_of(
            walked, [&](const std::string& old) { return JournalPath::isDescendant(root, old); });
    };
    // Going from "/Users" to "/Users/a" resets nothing, as the old walks covered it. Adding
    // "/Library" resets each pair that isn't pending, built ones included, because one uncovered
    // root makes them all incomplete.
    if (!std::ranges::all_of(roots, wasWalked)) {
        for (const PairScan& pair : store.pairs()) {
            if (pair.state != BackupScanStore::State::pending)
                store.resetToPending(pair.keys(), context_->now());
        }
    }
    // Written after the resets: if one of them throws, the old note remains and the next step
    // starts over.
    store.setMeta(key, current);
}

// The predicate also deletes from the store, so the returned list and the stored pairs stay alike.
// Each pair returned is in the plan, and `work` relies on that when it dereferences `find`
// unchecked.
std::vector<PairScan> ScannerLoop::dropUnplanned(const Listed& listed) const
{
    std::vector<PairScan> stored = context_->services.store->pairs();
    std::erase_if(stored, [&](const PairScan& pair) {
        if (listed.find({pair.olderKey, pair.newerKey}))
            return false;
        context_->services.store->deletePair(pair.keys());
        context_->services.store->vacuum();
        context_->log(
            PipelineLogLevel::info, {"backfill: ", pair.olderName, " → ", pair.newerName,
                                        " is no longer to scan (the index has it, or a backup went); dropped"});
        return true;
    });
    return stored;
}

ScannerOutcome ScannerLoop::work(const Listed& listed)
{
    using State = BackupScanStore::State;
    // Must come before the pairs are read, or the list would still hold the states from before a
    // reset.
    restartWalksForNewScopes();
    const std::vector<PairScan> stored = dropUnplanned(listed);
    const auto built = std::ranges::find(stored, State::built, &PairScan::state);
    // A built pair only needs saving, so it goes first and no backoff is applied to it here.
    if (built != stored.end()) {
        const BackfillPlan::Pair& pair = *listed.find({built->olderKey, built->newerKey});
        return saving_.save(listed.named(pair), pair.scopes, listed.keys);
    }

    std::set<PairKeys> heldBack;
    for (const PairScan& pair : stored) {
        // Any remaining wait after a failure holds the pair back; a pair without one is free to be
        // chosen.
        if (failures_.remainingWait(pair, listed.now))
            heldBack.emplace(pair.olderKey, pair.newerKey);
    }
    const BackfillPlan::Step next = BackfillPlan::next(listed.planned, heldBack);
    // Returns before the checks are asked for, so they run only while some pair is still to be
    // scanned.
    if (next.kind == BackfillPlan::Step::Kind::idle) {
        userScans_->end({"nothing left to scan"});
        context_->state.setPhase(Phase::idle);
        return ScannerOutcome::wait(context_->configuration.idleRecheck);
    }
    // Comes before the waiting case, so that a due check can use the time while pairs are held
    // back.
    if (const auto due = checks_.next(listed.records, listed.keys, listed.now))
        return checks_.run(*due, listed.named({due->olderKey, due->newerKey, {}}), listed.records.at(due->scope));
    if (next.kind == BackfillPlan::Step::Kind::waiting)
        return waitForPairs(stored, next.heldBack, listed.now);

    BackfillPlan::Pair pair = *next.pair;
    const auto begun = std::ranges::find(stored, State::walking, &PairScan::state); // goes on before a new one begins
    // If the plan offers 300–400 but the walk of 100–200 has begun, 100–200 goes on. A held-back
    // walk gives way to the planned pair, so one failing backup doesn't block the others.
    if (begun != stored.end() && heldBack.count({begun->olderKey, begun->newerKey}) == 0)
        pair = *listed.find({begun->olderKey, begun->newerKey});
    // Looked up for the pair finally chosen, which may differ from the planned one. A pair new to
    // the store is passed on without a stored scan.
    const auto known = std::ranges::find_if(
        stored, [&](const PairScan& scan) { return PairKeys(scan.olderKey, scan.newerKey) == pair.keys(); });
    return walkPair(
        {*context_, backups_, destination_, *userScans_, opening_, failures_, saving_, skippedFolders_, suspension_},
        listed.named(pair), pair.scopes, known == stored.end() ? std::nullopt : std::optional(*known));
}

const BackfillPlan::Pair* ScannerLoop::Listed::find(PairKeys pair) const
{
    // The pointer leads into `planned` and is valid only while that vector isn't changed; null
    // means that the pair isn't planned.
    const auto found = std::ranges::find(planned, pair, &BackfillPlan::Pair::keys);
    return found == planned.end() ? nullptr : &*found;
}

ScanPair ScannerLoop::Listed::named(const BackfillPlan::Pair& pair) const
{
    // `at` throws if a key isn't in the backup list, and `step` turns that into a logged failure
    // and a retry.
    return {{pair.olderKey, names.at(pair.olderKey)}, {pair.newerKey, names.at(pair.newerKey)}};
}

} // namespace corvane
