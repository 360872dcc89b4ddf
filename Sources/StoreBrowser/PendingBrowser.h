#pragma once

#include "Sources/Browse/PendingSummary.h"
#include "Sources/Pending/PendingTracker.h"
#include "Sources/StoreBrowser/BrowserInputs.h"
#include "Sources/StoreBrowser/ClassificationCache.h"
#include "Sources/StoreBrowser/IndexCoverage.h"

#include <cstdint>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

namespace corvane {

class TimeCache;

/// "Not backed up yet" for the browser's requests: takes snapshots of the pending changes and turns them into a group,
/// a level or counts. A snapshot that can't be made is null, and then there is nothing to show. Safe to use from
/// several threads, but never inside a read transaction of the change index (`startSnapshot` excepted).
class PendingBrowser {
public:
    using SharedSnapshot = PendingTracker::SharedSnapshot;
    using Context = ClassificationCache::Context;

    /// A level reuses a snapshot for so many seconds.
    static constexpr double levelSnapshotAge = 60;

    /// Both arguments must outlive it.
    PendingBrowser(const BrowserInputs& inputs, TimeCache& times);
    /// Waits for the snapshot threads.
    ~PendingBrowser();

    /// `lists`: false where only the number of changes is wanted.
    SharedSnapshot snapshot(const IndexCoverage& coverage, const FolderOverrides& overrides, bool lists);

    /// Waits for a snapshot and answers it. The wait is cancellable; the snapshot then finishes unobserved.
    using SnapshotWaiter = std::function<SharedSnapshot()>;
    /// Takes a listing snapshot on a thread of its own, while the caller reads the index.
    SnapshotWaiter startSnapshot(const IndexCoverage& coverage, const FolderOverrides& overrides);

    /// The group of a change list. It takes at most half of the query's limit, and lowers `remaining` by what it lists.
    std::optional<ChangeGroup> group(const ChangeQuery& query, const SharedSnapshot& snapshot,
        const IndexCoverage::Locations& locations, const Context& context, std::int64_t& remaining);
    /// The group's shown or hidden changes at and below `folder`, the latest first.
    std::vector<BrowseChange> changesOfLevel(const ChangeQuery& query, const IndexCoverage& coverage,
        const Context& context, const std::optional<std::string>& folder, bool isHidden);
    /// Without the changes that the newest backup may hold. Nothing where it may hold all of them, or there were too
    /// many to look at any.
    std::optional<GlancePending> counts(
        const SharedSnapshot& snapshot, const IndexCoverage& coverage, const Context& context);

private:
    struct Worker {
        std::thread thread;
        std::shared_future<SharedSnapshot> result;
    };

    std::optional<PendingBoundary> boundary(std::int64_t newestKey, const std::optional<std::string>& storeUUID);
    bool requestFacts(const BrowseBackup& newest);
    std::vector<BrowseChange> filteredChanges(const SharedSnapshot& snapshot, const ChangeQuery& query,
        const IndexCoverage::Locations& locations, const Context& context);

    const BrowserInputs& inputs_;
    TimeCache& times_;
    const std::shared_ptr<PendingTracker> tracker_; // shared with the jobs on the facts queue

    std::mutex estimateLock_;
    std::optional<PendingBoundary> estimate_; // the last one that began at an older backup

    std::mutex workersLock_;
    std::list<Worker> workers_;
};

} // namespace corvane
