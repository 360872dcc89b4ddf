/*
 * Shows what has changed since the newest backup. A snapshot is taken on a worker thread or by the
 * request itself: it finds the backup's boundary, has the tracker read the journal from there on,
 * and asks for the backup's state of paths that the events leave open. The groups, levels and
 * counts are then all derived from a snapshot through `filteredChanges`. Workers use the browser
 * and are joined before it goes, whereas fact requests share only the tracker and may outlive it.
 * Without a journal, a backup or a boundary there is no snapshot, and nothing is shown.
 */
#include "Sources/StoreBrowser/PendingBrowser.h"

#include "Platform/Language/Settings.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Threads/Thread.h"
#include "Sources/Base/BlockingWork.h"
#include "Sources/Base/JournalPath.h"
#include "Sources/Browse/Glance/GlanceBuilder.h"
#include "Sources/Index/Store/ChangeIndexStore.h"
#include "Sources/Pending/PendingChanges.h"
#include "Sources/StoreBrowser/TimeCache.h"

#include <algorithm>
#include <chrono>
#include <system_error>

namespace corvane {
namespace {

/// One for the process, so that a browser that is closed need not wait for a backup to be mounted.
platform::SerialQueue& pendingFactsQueue()
{
    // Created once and never deleted, so that no destructor has to deal with jobs that are still
    // queued when the process ends.
    static auto& queue = *new platform::SerialQueue(
        platform::Settings::shared().bundleIdentifier + ".pending-facts", platform::Quality::utility);
    return queue;
}

/// Whether any fact was of use. The request is recorded whatever the provider does: until then the tracker makes no
/// other.
bool answerFactRequest(PendingTracker& tracker, const PendingTracker::FactRequest& request, const BrowseBackup& newest,
    const BoundaryStatesProvider& boundaryStates)
{
    std::optional<BackupStates> states;
    try {
        states = boundaryStates(newest, request.paths);
    } catch (const std::exception&) {
        // Treated as a backup that can't be read.
    }
    // Reached after a failure as well, then without states, so that the tracker can go on to its
    // next request.
    return tracker.recordFacts(states, request) > 0;
}

bool isInsideAny(const std::string& path, const IndexCoverage::Locations& locations)
{
    return std::ranges::any_of(
        locations, [&](const std::string& folder) { return JournalPath::isDescendant(path, folder); });
}

template <class Result>
bool isReadyWithin(const std::shared_future<Result>& future, int milliseconds)
{
    return future.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
}

} // namespace

PendingBrowser::PendingBrowser(const BrowserInputs& inputs, TimeCache& times)
    : inputs_(inputs), times_(times), tracker_(std::make_shared<PendingTracker>(inputs.maxPendingPaths))
{}

PendingBrowser::~PendingBrowser()
{
    // The tasks capture `this`, so they have to end before any member is destroyed.
    for (Worker& worker : workers_)
        worker.thread.join();
}

// MARK: Snapshots

PendingBrowser::SnapshotWaiter PendingBrowser::startSnapshot(
    const IndexCoverage& coverage, const FolderOverrides& overrides)
{
    // Shared between the thread and the fallback below, whichever gets to run it. Coverage and
    // overrides are held as copies, because the caller's may be gone before the worker is done.
    const auto task = std::make_shared<std::packaged_task<SharedSnapshot()>>(
        [this, coverage = coverage.withSingleDestination(), overrides] { return snapshot(coverage, overrides, true); });
    const std::shared_future<SharedSnapshot> result = task->get_future();

    const std::lock_guard guard(workersLock_);
    // Joins the workers that are done, so the list does not grow with every request. Their results
    // are ready, so the joins hardly wait while the lock is held.
    workers_.remove_if([](Worker& worker) {
        const bool isDone = isReadyWithin(worker.result, 0);
        if (isDone)
            worker.thread.join();
        return isDone;
    });
    try {
        const auto run = [task] { (*task)(); };
        workers_.push_back(
            {platform::startThread("IndexBrowser pending snapshot", platform::Quality::userInitiated, run), result});
    } catch (const std::system_error&) {
        // Without a thread, the request takes the snapshot when it needs it.
        return [task, result] {
            (*task)();
            return result.get();
        };
    }
    return [result] {
        // Waits in steps of 50 ms, so that a cancelled request can leave early. The worker carries
        // on and is joined by a later `startSnapshot` or by the destructor.
        while (!isReadyWithin(result, 50))
            BlockingWork::checkCancellation();
        return result.get();
    };
}

PendingBrowser::SharedSnapshot PendingBrowser::snapshot(
    const IndexCoverage& coverage, const FolderOverrides& overrides, bool lists)
{
    const std::shared_ptr<JournalStore> journal = inputs_.journal();
    if (!journal || coverage.allKeys().empty())
        return nullptr;
    RecordingState state;
    try {
        state = journal->recordingState();
    } catch (const platform::DatabaseError&) {
        return nullptr;
    }
    times_.timeMap(state.storeUUID, coverage.sampleFloor()); // the boundary may have to come from the samples
    const std::optional<PendingBoundary> since = boundary(coverage.allKeys().back(), state.storeUUID);
    if (!since)
        return nullptr;

    // A second map, because the boundary may lie below the coverage's floor: a low end of 500 and
    // a floor of 800 need times from 500 on.
    const auto clock = times_.timeMap(state.storeUUID, std::min(since->low, coverage.sampleFloor()));
    const BrowseBackup newest = coverage.browseBackup(coverage.allKeys().back(), coverage.scopes());
    // May run twice with the same state and boundary, so the two snapshots differ only by what the
    // tracker has learned and by what is on disk.
    const auto take = [&]() -> SharedSnapshot {
        try {
            return tracker_->snapshot({.state = state,
                .boundary = *since,
                .newest = newest,
                .clock = *clock,
                .journal = *journal,
                .lookup = [this](const std::string& path) { return inputs_.fileSystem->lookup(path); },
                .home = inputs_.homeDirectory,
                .lists = lists,
                .overrides = overrides});
        } catch (const platform::DatabaseError&) {
            return nullptr;
        }
    };
    const SharedSnapshot first = take();
    // Only facts that are there at once, as with `waitsForFacts`, lead to a second snapshot.
    // Should that one fail, the first still stands.
    const SharedSnapshot withFacts = requestFacts(newest) ? take() : nullptr;
    return withFacts ? withFacts : first;
}

/// From the index's record, else from the backup itself. Else it is an estimate: from the samples, or from an older
/// backup on.
std::optional<PendingBoundary> PendingBrowser::boundary(
    std::int64_t newestKey, const std::optional<std::string>& storeUUID)
{
    const std::vector<BackupPoint> backups = inputs_.store->readBackups();
    const auto own = std::ranges::find(backups, std::optional(newestKey), &BackupPoint::indexKey);
    // The backup itself is asked only where the index has no record of it. A record without a
    // usable boundary leads straight to the estimates.
    if (own != backups.end()) {
        if (const auto recorded = PendingBoundary::forBackupPoint(*own, storeUUID))
            return recorded;
    } else if (const auto mounted = inputs_.mountedBackup({static_cast<double>(newestKey)}, storeUUID)) {
        if (const auto exact = PendingBoundary::forBackupPoint(*mounted, storeUUID))
            return exact;
    }
    if (const auto sampled = PendingBoundary::boundaryRange(times_.samples(), storeUUID, newestKey))
        return sampled;
    // Goes from the back to find the nearest older backup, which relies on `readBackups` listing
    // the oldest first. Backups without a boundary for this journal store are passed over.
    for (auto backup = backups.rbegin(); backup != backups.rend(); ++backup) {
        const auto older = PendingBoundary::forBackupPoint(*backup, storeUUID);
        if (!older || older->backup >= newestKey)
            continue;
        // The event after the backup is remembered, since samples are only kept for three days.
        const std::lock_guard guard(estimateLock_);
        // The estimate is kept while the newest backup and the low end stay the same and a high
        // end is known. With an open end it is worked out again each time, as a later sample may
        // close it. The lock is needed because workers and requests can both get here.
        if (!estimate_ || estimate_->backup != newestKey || estimate_->low != older->low ||
            estimate_->high == EventRange::open)
            estimate_ = older->extendedTo(newestKey, times_.samples(), storeUUID);
        return estimate_;
    }
    return std::nullopt;
}

/// Asks for the backup's state of the paths that the events leave open, when that is due. Answers whether the tracker
/// has new facts by now.
bool PendingBrowser::requestFacts(const BrowseBackup& newest)
{
    const std::optional<PendingTracker::FactRequest> request = tracker_->nextFactRequest(inputs_.clock());
    if (!request)
        return false;
    // Here the caller waits for the provider, and `snapshot` can use the facts right away.
    if (inputs_.waitsForFacts)
        return answerFactRequest(*tracker_, *request, newest, inputs_.boundaryStates);
    // Captures the tracker and copies of the rest but not `this`, so the job can finish after the
    // browser is gone. `factsAnswered` is called only if a fact was of use.
    pendingFactsQueue().post([tracker = tracker_, request = *request, newest, boundaryStates = inputs_.boundaryStates,
                                 factsAnswered = inputs_.factsAnswered] {
        if (answerFactRequest(*tracker, request, newest, boundaryStates))
            factsAnswered();
    });
    // The facts are still to come, so a second snapshot now would gain nothing.
    return false;
}

// MARK: What is shown of a snapshot

std::vector<BrowseChange> PendingBrowser::filteredChanges(const SharedSnapshot& snapshot, const ChangeQuery& query,
    const IndexCoverage::Locations& locations, const Context& context)
{
    const PendingTracker::SharedChanges all =
        tracker_->pendingChanges(snapshot, context.generation, context.classifier);
    std::vector<BrowseChange> changes;
    std::ranges::copy_if(*all, std::back_inserter(changes), [&](const BrowseChange& change) {
        // The filter for deletions ignores `includeMetadata`. Otherwise metadata changes are the
        // only ones that can be left out.
        const bool isWantedKind = query.filter == ChangeFilter::deleted
                                      ? change.kind == BrowseChange::Kind::deleted
                                      : query.includeMetadata || change.kind != BrowseChange::Kind::metadata;
        return isWantedKind && isInsideAny(change.path, locations);
    });
    return changes;
}

std::optional<ChangeGroup> PendingBrowser::group(const ChangeQuery& query, const SharedSnapshot& snapshot,
    const IndexCoverage::Locations& locations, const Context& context, std::int64_t& remaining)
{
    if (!snapshot)
        return std::nullopt;
    // Holds `remaining` as it is on entry, because the group's size depends on it.
    PendingTracker::GroupKey key{snapshot->serial, context.generation, query, locations, remaining};
    if (std::optional<PendingTracker::KeptGroup> kept = tracker_->cachedGroup(key)) {
        // A hit has to use up the same room as the first run did, or the groups after it would
        // come out differently.
        remaining = kept->remaining;
        return std::move(kept->group);
    }

    const BackupTrust trust = snapshot->boundary.isEstimated() ? BackupTrust::estimated : BackupTrust::exact;
    // Pending changes get at most half of the limit, but at least one: a limit of 200 allows 100,
    // a limit of 1 allows 1. What other groups have left in `remaining` caps both.
    const std::int64_t allowed = std::min(std::max<std::int64_t>(query.limit / 2, 1), remaining);
    std::int64_t unused = allowed;
    std::optional<ChangeGroup> group =
        PendingChanges::group(NotBackedUpYet(), trust, filteredChanges(snapshot, query, locations, context), unused);
    // Only what was listed is charged. With 150 remaining, 100 allowed and 70 unused, 120 are
    // left.
    remaining -= allowed - unused;

    // An empty group still has to say that changes may be missing.
    if (!group && (!snapshot->isComplete || snapshot->overflow))
        group = ChangeGroup(NotBackedUpYet(), trust);
    if (group) {
        // A snapshot with overflow that is capped still has some paths to list; without the cap it
        // has only a count.
        group->tooManyToList = snapshot->overflow;
        group->listsKeptPaths = snapshot->overflow && snapshot->isCapped;
        group->mayBeIncomplete = !snapshot->isComplete;
    }
    // An absent group is kept too, so that an empty result is not worked out again. The key is
    // moved last, after its final use.
    tracker_->keepGroup(std::move(key), {group, remaining});
    return group;
}

std::vector<BrowseChange> PendingBrowser::changesOfLevel(const ChangeQuery& query, const IndexCoverage& coverage,
    const Context& context, const std::optional<std::string>& folder, bool isHidden)
{
    const auto isReusable = [&](const PendingTracker::Snapshot& last) {
        // `isReusable` accepts the tracker's last snapshot if it is recent, has paths to list and
        // starts at the backup that is the newest now. Otherwise an opened level takes a new one.
        const double age = inputs_.clock() - last.madeAt; // negative after the clock was set back
        const bool isOnlyCounted = last.overflow && !last.isCapped;
        return age >= 0 && age <= levelSnapshotAge && !isOnlyCounted && !coverage.allKeys().empty() &&
               last.boundary.backup == coverage.allKeys().back();
    };
    SharedSnapshot current = tracker_->lastSnapshot();
    if (!current || !isReusable(*current))
        current = snapshot(coverage, query.overrides, true);
    if (!current)
        return {};
    std::vector<BrowseChange> changes = filteredChanges(current, query, coverage.locations(query.location), context);
    std::erase_if(changes, [&](const BrowseChange& change) {
        // The folder itself counts as inside, so a change of its own is listed as well.
        return change.isHidden() != isHidden || (folder && !JournalPath::isDescendant(change.path, *folder));
    });
    return changes;
}

std::optional<GlancePending> PendingBrowser::counts(
    const SharedSnapshot& snapshot, const IndexCoverage& coverage, const Context& context)
{
    // A snapshot that overflowed without a cap has no changes to sort into documents and projects.
    if (!snapshot || (snapshot->overflow && !snapshot->isCapped))
        return std::nullopt;
    std::vector<BrowseChange> changes = filteredChanges(snapshot, ChangeQuery(), coverage.scopes(), context);
    // Such changes may already be in the backup, so they are not counted as pending. Hidden ones
    // stay in and do not make the counts doubtful.
    const auto mayBeBackedUp = std::erase_if(changes, [](const BrowseChange& change) {
        return !change.isHidden() && change.certainty == BrowseChange::Certainty::nearBoundary;
    });
    GlancePending pending = GlanceBuilder::pending(
        changes, [&](const std::string& path, bool isFolder) { return context.classifier.isHidden(path, isFolder); },
        inputs_.homeDirectory,
        [&](const std::string& folder) { return GlanceBuilder::markerEntriesMatch(folder, *inputs_.fileSystem); },
        snapshot->overflow || !snapshot->isComplete);
    if (mayBeBackedUp == 0)
        return pending;
    // Some changes were left out, so the counts are a lower bound. If three were left out and two
    // documents remain, two are reported as maybe incomplete; if nothing remains, the answer is
    // unknown instead of zero.
    pending.mayBeIncomplete = true;
    return pending.documents + pending.projects > 0 ? std::optional(pending) : std::nullopt;
}

} // namespace corvane
