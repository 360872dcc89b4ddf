/*
 * Compares the two backups of a pair folder by folder and keeps the progress in the scan store, so
 * that a walk can stop at almost any point and go on in a later call. Open folders wait on a
 * stack; each step takes the top one, adds its rows and counts to a batch and pushes its
 * subfolders. Saving a batch writes results and stack changes together, which keeps the stored
 * stack in line with the stored rows. When the stack is empty, the scan is marked as built, one
 * skipped folder is checked as a sample, and PairSaving takes over.
 */
#include "Sources/Scanner/Pairs/PairWalk.h"

#include "Platform/Foundation/Text.h"
#include "Sources/Scan/TreeScan.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

namespace corvane {
namespace {

using platform::Private;
using platform::Time;
using Phase = BackupScannerStatus::Phase;
using PairScan = BackupScanStore::PairScan;

/// One call of `walkPair`.
class Walk {
public:
    Walk(const PairWalkServices& services, const ScanPair& pair, const std::vector<std::string>& scopes)
        : services_(services),
          context_(services.context),
          configuration_(context_.configuration),
          store_(*context_.services.store),
          pair_(pair),
          scopes_(scopes),
          pick_{.random = context_.services.random, .picked = std::nullopt}
    {}

    ScannerOutcome run(const std::optional<PairScan>& stored);

private:
    // Not derived from std::exception, so run() can tell it from the other errors by its own catch
    // clause.
    struct Unreadable { // a scope that can't be scanned
        std::string root;
        ScanStep step;
    };

    void resumeOrBegin(const std::optional<PairScan>& stored, bool isSameSlice);
    void begin();
    void record(const ScanStep& step);
    void push(ScanJob job);

    /// Nothing when the walk is complete.
    std::optional<ScannerOutcome> walk();
    std::optional<ScannerOutcome> reasonToLeave();
    void doJob(const BackupScanStore::FrontierEntry& entry);
    void saveBatch();

    ScannerOutcome failRoot(const Unreadable& unreadable);
    ScannerOutcome fail(const std::exception& error);
    ScannerOutcome loseBackup();

    ScannerOutcome finish();
    void logFinished(const PairScan& scan) const;

    const PairWalkServices& services_;
    ScannerContext& context_;
    const BackupScannerConfiguration& configuration_;
    BackupScanStore& store_;
    const ScanPair& pair_;
    const std::vector<std::string>& scopes_;

    // Members are initialized in the order of their declaration: `context_` has to stand above
    // this line, and the two times that copy `start_` below it.
    const Time start_ = context_.now();
    Time savedAt_ = start_;
    Time askedWantedAt_ = start_;
    // The number of sessions that had ended when this call began. Any other number later means
    // that a session ended meanwhile, and the walk leaves.
    std::int64_t endedAtStart_ = 0;
    PairTrees trees_;
    TreeScan scan_;
    std::vector<BackupScanStore::FrontierEntry> jobs_; // the last one comes next
    std::int64_t nextNumber_ = 1;
    // All that was done since the last save. If the walk is cut off, this much is done again.
    BackupScanStore::Batch batch_;
    bool hasAllRoots_ = false; // until then nothing may be saved: a scope that is missing would look finished
    ReservoirPick pick_;
};

ScannerOutcome Walk::run(const std::optional<PairScan>& stored)
{
    const bool isSameSlice = services_.backups.takeKept(pair_.keys());
    context_.state.update([&](ScannerState::Fields& fields) { fields.status.setScanning(pair_.newer.key); });
    endedAtStart_ = context_.sessionsEnded();
    services_.userScans.notePairBegun({pair_.older.key, pair_.newer.key}, stored ? stored->activeSeconds : 0);

    PairOpening::Result opened = services_.opening.open(pair_, &scopes_);
    // Failures to open are already dealt with by PairOpening, so its outcome is passed on as it
    // is.
    if (!opened.trees)
        return opened.outcome;
    trees_ = std::move(*opened.trees);
    scan_ = {.target = trees_.newer, .reference = trees_.older, .targetIsOlder = false, .recordUnitContents = true};
    // The store finds the pair by these keys, so they must be set before the first save;
    // saveBatch() sets them again for each new batch.
    batch_.olderKey = pair_.older.key;
    batch_.newerKey = pair_.newer.key;
    try {
        resumeOrBegin(stored, isSameSlice);
        if (const std::optional<ScannerOutcome> left = walk())
            return *left;
    } catch (const Unreadable& unreadable) {
        return failRoot(unreadable);
    } catch (const std::exception& error) {
        return fail(error);
    }
    return finish();
}

// MARK: The beginning

void Walk::resumeOrBegin(const std::optional<PairScan>& stored, bool isSameSlice)
{
    if (!stored || stored->state != BackupScanStore::State::walking)
        return begin();
    jobs_ = store_.frontier(pair_.keys());
    // Without jobs and without visited items no progress was saved, so the walk starts afresh.
    // Without jobs but with visited items all folders are done and just the end is missing: walk()
    // then has nothing to loop over, and finish() follows.
    if (jobs_.empty() && stored->visited <= 0)
        return begin();
    // A walk cut into slices is one attempt, however many slices it takes.
    if (!isSameSlice)
        store_.countAttempt(pair_.keys(), context_.now());
    hasAllRoots_ = true;
    // Numbers keep rising from the bottom of the stack to the top, so the last job has the highest
    // one. After 2, 5 and 9 the next is 10, which can't clash with a stored job.
    if (!jobs_.empty())
        nextNumber_ = jobs_.back().seq + 1;
}

void Walk::begin()
{
    store_.beginWalk(pair_.keys(), pair_.older.name, pair_.newer.name, start_);
    context_.log(
        PipelineLogLevel::info, {"backfill: diff of ", pair_.label(), " for ", Private{platform::join(scopes_, ", ")}});
    for (const std::string& root : BackfillPlan::normalizedScopes(configuration_.scopes)) {
        const ScanStep step = scan_.list(root);
        // An error alone isn't enough: a root that still gave rows, jobs or skipped folders is
        // scanned as far as it goes, with the error recorded. Nothing has been saved from the
        // batch at this point, so the throw leaves no half set of roots behind.
        if (step.error && step.rows.empty() && step.jobs.empty() && step.skipped.empty())
            throw Unreadable{root, step};
        record(step);
    }
    hasAllRoots_ = true;
}

void Walk::record(const ScanStep& step)
{
    batch_.rows.insert(batch_.rows.end(), step.rows.begin(), step.rows.end());
    batch_.visited += step.visited;
    batch_.skipped += static_cast<std::int64_t>(step.skipped.size());
    // Each skipped folder is offered, and at most one stays picked. finish() compares that one to
    // test whether skipping was right.
    for (const std::string& folder : step.skipped)
        pick_.offer(folder);
    if (step.error)
        batch_.errors.push_back(*step.error);
    // Pushed in reverse, so that the first job ends up on top. Jobs A, B and C go in as C, B, A; A
    // is done next, and its own subfolders come before B. Going deep first keeps the stack short.
    std::for_each(step.jobs.rbegin(), step.jobs.rend(), [&](const ScanJob& job) { push(job); });
}

void Walk::push(ScanJob job)
{
    jobs_.push_back({nextNumber_++, std::move(job)});
    // Copied from the stack, since `job` has been moved from.
    batch_.pushed.push_back(jobs_.back());
}

// MARK: The walk

std::optional<ScannerOutcome> Walk::walk()
{
    for (std::int64_t done = 0; !jobs_.empty();) {
        if (std::optional<ScannerOutcome> left = reasonToLeave())
            return left;
        // A copy, not a reference: doJob() removes the element from the stack and still needs its
        // number afterwards.
        const BackupScanStore::FrontierEntry entry = jobs_.back();
        try {
            doJob(entry);
        } catch (const ListingInterrupted&) {
            continue; // there is a reason to leave now; the job is done again later
        }
        ++done;
        // Whichever comes first, the number of folders or the time. With 200 folders to a batch,
        // the count alone saves after 200, 400 and so on.
        if (done % configuration_.batchFolders == 0 || context_.now() - savedAt_ >= configuration_.batchSeconds)
            saveBatch();
    }
    // Saves what is left since the last full batch. finish() relies on this, as it marks the scan
    // as built without saving anything itself.
    saveBatch();
    return std::nullopt;
}

// Each way out saves the batch before it lets go of the backups, so that the stored walk is up to
// date when it is resumed. The gate comes first, the end of the slice last.
std::optional<ScannerOutcome> Walk::reasonToLeave()
{
    if (const std::optional<Phase> gate = context_.currentGate()) {
        saveBatch();
        services_.backups.closeAll();
        context_.state.setPhase(*gate);
        context_.log(PipelineLogLevel::info, {"backfill: ", pair_.label(), " paused (", caseName(*gate), ")"});
        return ScannerOutcome::wait(context_.gateWait(*gate));
    }
    if (context_.sessionsEnded() != endedAtStart_) {
        saveBatch();
        services_.backups.closeAll();
        context_.state.update([](ScannerState::Fields& fields) { fields.status.clearCurrent(); });
        return ScannerOutcome::again();
    }
    const Time now = context_.now();
    // Asked at intervals and not before each folder. The time is noted before the answer is known,
    // so the interval starts anew either way.
    if (now - askedWantedAt_ >= configuration_.wantedCheckSeconds) {
        askedWantedAt_ = now;
        if (!services_.backups.areStillWanted()) {
            saveBatch();
            services_.backups.closeAll();
            context_.state.setPhase(Phase::waitingForDisk);
            context_.log(PipelineLogLevel::info,
                {"backfill: ", pair_.label(),
                    " paused: Time Machine's mounts on the backup disk are gone, so the scanner lets the disk go too"});
            return ScannerOutcome::wait(configuration_.diskRecheck);
        }
    }
    if (now - start_ >= configuration_.sliceSeconds) {
        saveBatch();
        // The one way out that doesn't close the backups: the pair is likely to go on at once, and
        // takeKept() then tells the next call that it continues this slice.
        services_.backups.keepFor(pair_.keys());
        return ScannerOutcome::again();
    }
    return std::nullopt;
}

void Walk::doJob(const BackupScanStore::FrontierEntry& entry)
{
    // The listing may throw, so the job is taken off the stack only afterwards. Its number, rows
    // and subfolders then enter the same batch; saved apart, a folder could be lost or counted
    // twice.
    const ScanStep step = scan_.step(entry.job, [&] { return context_.mustStop(endedAtStart_); });
    jobs_.pop_back();
    batch_.popped.push_back(entry.seq);
    record(step);
}

void Walk::saveBatch()
{
    const Time now = context_.now();
    // Never below 0, even if the clock was set back.
    batch_.activeSeconds = std::max(0.0, now - savedAt_);
    store_.save(batch_, now);
    // Reached only if the save went through. After a throw the batch and `savedAt_` stay as they
    // were, so that fail() can try once more with nothing missing.
    batch_ = {};
    batch_.olderKey = pair_.older.key;
    batch_.newerKey = pair_.newer.key;
    savedAt_ = now;
}

// MARK: When it can't go on

ScannerOutcome Walk::failRoot(const Unreadable& unreadable)
{
    try {
        // The walk had begun in the store but lacks a root, so it is put back to pending before
        // the failure is counted.
        store_.resetToPending(pair_.keys(), context_.now());
    } catch (const BackupScanStore::StoreError& error) {
        return fail(error);
    }
    services_.backups.closeAll();
    const ScanBackupRef& backup = unreadable.step.rootMissingInReference ? pair_.older : pair_.newer;
    const LogText message{
        backup.name, " holds no readable ", Private{unreadable.root}, " (", errorText(*unreadable.step.error), ")"};
    return services_.failures.record(pair_, scopes_, message, true);
}

ScannerOutcome Walk::fail(const std::exception& error)
{
    // The progress is worth keeping whatever the error is, but not before all roots are in.
    if (hasAllRoots_) {
        try {
            saveBatch();
        } catch (const BackupScanStore::StoreError&) {
            // What isn't saved is scanned again.
        }
    }
    // Null for errors that don't come from reading a backup, such as those of the store. They are
    // logged and lead to a plain wait, without counting against the pair.
    const auto* const tree = dynamic_cast<const BackupTreeError*>(&error);
    if (tree && tree->isGone())
        return loseBackup();
    const LogText text = errorText(error);
    if (tree && tree->number() == EIO) {
        // A bad sector fails the same way each time. Counted like this, it can't hold up the other pairs for ever.
        services_.backups.closeAll();
        context_.recordError(text.text());
        return services_.failures.record(pair_, scopes_, text, true);
    }
    context_.log(PipelineLogLevel::error, {"backfill: ", pair_.label(), ": ", text});
    context_.recordError(text.text());
    try {
        store_.setLastError(pair_.keys(), text.text(), context_.now());
    } catch (const BackupScanStore::StoreError&) {
        // The status has it.
    }
    return ScannerOutcome::wait(configuration_.retryDelay);
}

ScannerOutcome Walk::loseBackup()
{
    services_.backups.closeAll();
    const std::optional<std::set<std::int64_t>> listed = services_.destination.currentKeys();
    // The pair is dropped only if the list could be read and lacks one of the two. Otherwise just
    // a mount went away, and the saved progress is kept for later.
    if (listed && (listed->count(pair_.older.key) == 0 || listed->count(pair_.newer.key) == 0)) {
        services_.saving.drop(pair_.keys());
        context_.log(PipelineLogLevel::notice,
            {"backfill: a backup of ", pair_.label(), " went during its diff (thinned); planned again"});
        return ScannerOutcome::again();
    }
    try {
        store_.setLastError(pair_.keys(), "a backup went away during the diff", context_.now());
    } catch (const BackupScanStore::StoreError&) {
        // The log has it.
    }
    context_.log(PipelineLogLevel::notice,
        {"backfill: a mount of ", pair_.label(), " went away during the diff; resumed later"});
    return ScannerOutcome::wait(configuration_.gatedRecheck);
}

// MARK: The end

ScannerOutcome Walk::finish()
{
    try {
        // Marked first, so that the checkpoint covers it. The totals logged next are read back
        // from the store and so include earlier slices, not just this call.
        store_.markBuilt(pair_.keys(), context_.now());
        store_.checkpoint();
        if (const std::optional<PairScan> scan = store_.pair(pair_.keys()))
            logFinished(*scan);
    } catch (const BackupScanStore::StoreError& error) {
        context_.log(PipelineLogLevel::error, {"backfill: finishing ", pair_.label(), ": ", errorText(error)});
        context_.recordError(error.what());
        return ScannerOutcome::wait(configuration_.retryDelay);
    }
    // The trees are still open here, which the comparison needs. If the sample differs, the other
    // skipped folders can't be relied on either, so the whole scan is dropped and scanning is
    // suspended.
    if (pick_.picked && services_.skippedFolders.isDifferent(*pick_.picked, pair_, trees_, endedAtStart_)) {
        services_.saving.drop(pair_.keys());
        services_.suspension.suspend({"the skipped folder ", Private{*pick_.picked}, " differs between ",
            pair_.older.name, " and ", pair_.newer.name});
        context_.state.setPhase(Phase::suspended);
        return ScannerOutcome::wait(configuration_.idleRecheck);
    }
    const std::optional<std::set<std::int64_t>> listed = services_.destination.currentKeys();
    // Without the list, save() couldn't tell whether the two are still neighbours. The built scan
    // stays in the store meanwhile.
    if (!listed)
        return ScannerOutcome::wait(configuration_.retryDelay);
    return services_.saving.save(pair_, scopes_, *listed);
}

void Walk::logFinished(const PairScan& scan) const
{
    // A scan without measured time gets a speed of 0 instead of a division by zero. 12,000 items
    // in 60 seconds are logged as "60 s, 200 items/s".
    const double speed = scan.activeSeconds > 0 ? static_cast<double>(scan.visited) / scan.activeSeconds : 0;
    char pace[96];
    std::snprintf(pace, sizeof pace, "%.0f s, %.0f items/s", scan.activeSeconds, speed);
    context_.log(PipelineLogLevel::notice,
        {"backfill: ", pair_.label(), " diffed: ", scan.entries, " rows, ", scan.visited, " items looked at, ",
            scan.skipped, " folders skipped, ", scan.errors, " unreadable folders, ", pace});
}

} // namespace

ScannerOutcome walkPair(const PairWalkServices& services, const ScanPair& pair, const std::vector<std::string>& scopes,
    const std::optional<PairScan>& stored)
{
    // The Walk holds references to its arguments and lives just for this call, so what has to last
    // until the next one must be in the store or in the services.
    return Walk(services, pair, scopes).run(stored);
}

} // namespace corvane
