/*
 * Keeps the latest snapshot of what changed since the newest backup and rebuilds it only when its
 * inputs or its state have changed. A new snapshot reads the events, passes the changed paths to
 * the items and lists the result. Items that lack a backup state lead to fact requests, one at a
 * time; recorded answers mark their paths as changed, so the next snapshot takes them in. One lock
 * guards all of this, and the private helpers expect it to be held.
 */
#include "Sources/Pending/PendingTracker.h"

#include "Sources/Pending/PendingChangeList.h"
#include "Sources/Pending/ReadingPlan.h"

#include <algorithm>
#include <utility>

namespace corvane {

// At least one path, because ranking a selection takes the element at `maxPaths - 1`.
PendingTracker::PendingTracker(std::size_t maxPaths, double factInterval)
    : factInterval_(factInterval), events_(std::max<std::size_t>(maxPaths, 1))
{}

// MARK: Snapshots

PendingTracker::SharedSnapshot PendingTracker::lastSnapshot()
{
    const std::lock_guard guard(lock_);
    // Also nothing while changes wait to be worked in, for instance after `recordFacts`.
    return last_ && !events_.hasChanged() && !items_.hasChanged() ? last_->snapshot : nullptr;
}

bool PendingTracker::isLastStillTrue(const Inputs& inputs) const
{
    if (!last_ || events_.hasChanged() || items_.hasChanged())
        return false;
    const Snapshot& snapshot = *last_->snapshot;
    const std::optional<std::int64_t> newest = inputs.newest ? std::optional(inputs.newest->id) : std::nullopt;
    // Without a list, the overflow count is enough. With one, an overflowed snapshot serves only
    // if it holds a selection, and that selection was made for the same overrides.
    const bool listsEnough =
        !inputs.lists || ((!snapshot.overflow || snapshot.isCapped) && events_.isSelectedFor(inputs.overrides));
    return listsEnough && snapshot.boundary == inputs.boundary && last_->newest == newest &&
           last_->clock == inputs.clock.signature() && last_->state == inputs.state;
}

void PendingTracker::setBase(const Inputs& inputs)
{
    Base base{inputs.state.storeUUID, inputs.boundary, inputs.home};
    if (base_ == base)
        return;
    // In the same store, event IDs keep their meaning, so look-ups and renames survive a new
    // boundary or home.
    if (base_ && base_->store == base.store)
        items_.reset();
    else
        items_.resetForOtherEvents();
    events_.clear();
    eventsGeneration_ = events_.generation();
    // The first request for the new base needn't wait for the interval. `isAsking_` stays, since a
    // request may still be under way; `recordFacts` ignores its answer if the boundary differs.
    lastRequest_.reset();
    askedThrough_.clear();
    base_ = std::move(base);
}

PendingTracker::SharedSnapshot PendingTracker::snapshot(const Inputs& inputs)
{
    const std::lock_guard guard(lock_);
    if (isLastStillTrue(inputs))
        return last_->snapshot;
    setBase(inputs);
    const ReadingPlan plan = planReads(inputs.state, inputs.boundary.low, inputs.home);
    const bool hasSummaries = events_.read(plan, {inputs.journal, inputs.home}, inputs.overrides, inputs.lists);
    // A new generation means that the events were gathered anew, as when a selection begins. The
    // reset must precede `markChanged`, because it also clears the queued paths.
    if (std::exchange(eventsGeneration_, events_.generation()) != events_.generation())
        items_.reset();
    items_.markChanged(events_.takeChanged());
    if (!hasSummaries) {
        // There is nothing to conclude from, so the list is empty, and no facts are left to ask
        // for.
        items_.reset();
        return keep(inputs, plan, {});
    }
    if (!(newest_ == inputs.newest))
        newest_ = inputs.newest;
    boundary_ = inputs.boundary;
    items_.update({events_, inputs.journal, inputs.lookup, inputs.boundary, newest_, inputs.clock});
    return keep(inputs, plan, listPendingChanges(items_.items()));
}

PendingTracker::SharedSnapshot PendingTracker::keep(
    const Inputs& inputs, const ReadingPlan& plan, std::vector<BrowseChange> changes)
{
    auto snapshot = std::make_shared<Snapshot>();
    snapshot->boundary = inputs.boundary;
    snapshot->changes = std::move(changes);
    // `missesSome` reflects the update just made, so this must follow it.
    snapshot->isComplete = plan.isComplete && !inputs.state.liveDropped && !items_.missesSome();
    snapshot->covered = plan.covered;
    snapshot->serial = ++serial_;
    snapshot->overflow = events_.overflow();
    snapshot->isCapped = events_.isSelection();
    snapshot->madeAt = platform::Time::now();
    last_ = Last{inputs.state, inputs.newest ? std::optional(inputs.newest->id) : std::nullopt,
        inputs.clock.signature(), snapshot};
    return snapshot;
}

// MARK: Facts from the backup

std::optional<PendingTracker::FactRequest> PendingTracker::nextFactRequest(platform::Time now)
{
    const std::lock_guard guard(lock_);
    const std::set<std::string>& open = items_.open();
    // One request at a time, and not before the interval has passed since the last one.
    if (isAsking_ || open.empty() || !boundary_ || (lastRequest_ && now - *lastRequest_ < factInterval_))
        return std::nullopt;
    FactRequest request{*boundary_, {}};
    // Paths that were asked for in vain must not keep the others waiting: what follows them comes first.
    const auto start = open.size() > FactRequest::maxPaths ? open.upper_bound(askedThrough_) : open.begin();
    // Takes paths from `start` to the end, then wraps round. If two fit and a, b and c are open,
    // asking through b is followed by c and a, then by b and c.
    const auto ask = [&](auto path, auto end) {
        for (; path != end && request.paths.size() < FactRequest::maxPaths; ++path)
            request.paths.push_back(*path);
    };
    ask(start, open.end());
    ask(open.begin(), start);
    // This must precede the sort, which would put the greatest path last instead of the one asked
    // for last.
    askedThrough_ = request.paths.back();
    std::sort(request.paths.begin(), request.paths.end());
    isAsking_ = true;
    lastRequest_ = now;
    return request;
}

std::int64_t PendingTracker::recordFacts(const std::optional<BackupStates>& states, const FactRequest& request)
{
    const std::lock_guard guard(lock_);
    // Cleared even after a failure, or no further request would go out. The paths then stay open
    // and are asked for again.
    isAsking_ = false;
    return states && boundary_ == request.boundary ? items_.answer(*states, request.paths) : 0;
}

// MARK: What a list shows

namespace {

/// The latest change first, then those without a time; changes of one time by path.
bool isListedBefore(const BrowseChange& a, const BrowseChange& b)
{
    // An empty time compares below any other, so descending order puts it last.
    return a.changedAt == b.changedAt ? a.path < b.path : a.changedAt > b.changedAt;
}

} // namespace

PendingTracker::SharedChanges PendingTracker::pendingChanges(
    const SharedSnapshot& snapshot, std::int64_t generation, const ChangeClassifier& classifier)
{
    const std::lock_guard guard(lock_);
    // `before` keeps the old snapshot alive, since the views and pointers in `known` point into
    // it.
    const std::optional<Classified> before = std::exchange(classified_, std::nullopt);
    const bool isUsable = before && before->generation == generation;
    if (isUsable && before->snapshot->serial == snapshot->serial) {
        classified_ = before;
        return before->changes;
    }
    std::unordered_map<std::string_view, const BrowseChange*> known;
    if (isUsable) {
        for (const BrowseChange& change : before->snapshot->changes)
            known.emplace(change.path, &change);
    }
    std::unordered_set<std::string_view> same;
    std::vector<BrowseChange> fresh;
    for (const BrowseChange& change : snapshot->changes) {
        const auto old = known.find(change.path);
        // Compares with the old snapshot's change as it was before classification, since the
        // classified copy may differ from it.
        if (old != known.end() && *old->second == change)
            same.insert(change.path);
        else
            fresh.push_back(classifier.apply(change));
    }
    std::sort(fresh.begin(), fresh.end(), isListedBefore);

    auto changes = std::make_shared<std::vector<BrowseChange>>();
    changes->reserve(snapshot->changes.size());
    if (isUsable) {
        // The old list is sorted, so what is copied stays sorted. If 3 of 1,000 changes are new,
        // only those are classified and sorted. Paths no longer in the snapshot drop out here.
        std::copy_if(before->changes->begin(), before->changes->end(), std::back_inserter(*changes),
            [&](const BrowseChange& change) { return same.contains(change.path); });
    }
    const auto middle = static_cast<std::ptrdiff_t>(changes->size());
    std::move(fresh.begin(), fresh.end(), std::back_inserter(*changes));
    // Merging needs both parts sorted by this same order: the kept changes before `middle`, the
    // fresh ones after it.
    std::inplace_merge(changes->begin(), changes->begin() + middle, changes->end(), isListedBefore);
    classified_ = Classified{generation, snapshot, changes};
    return changes;
}

std::optional<PendingTracker::KeptGroup> PendingTracker::cachedGroup(const GroupKey& key)
{
    const std::lock_guard guard(lock_);
    return lastGroup_ && lastGroup_->first == key ? std::optional(lastGroup_->second) : std::nullopt;
}

void PendingTracker::keepGroup(GroupKey key, KeptGroup group)
{
    const std::lock_guard guard(lock_);
    // Only one group is held, so keeping one for another key replaces it.
    lastGroup_.emplace(std::move(key), std::move(group));
}

} // namespace corvane
