#pragma once

#include "Sources/Browse/ChangeListing.h"
#include "Sources/Browse/Visibility/ChangeClassifier.h"
#include "Sources/Pending/PendingEvents.h"
#include "Sources/Pending/PendingItems.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Works out what changed since the newest backup: from the journal's events, from what is there now, and, where these
/// leave it open, from what the backup holds. It works incrementally, so a repeated call is cheap.
///
/// Thread-safe. `snapshot` may hold the lock for long, so don't call any member on the main thread.
class PendingTracker {
public:
    static constexpr std::size_t defaultPathLimit = 50'000;
    static constexpr double defaultFactInterval = 300; // seconds

    /// `maxPaths`: the most paths to list. `factInterval`: the least time between two requests for facts.
    explicit PendingTracker(std::size_t maxPaths = defaultPathLimit, double factInterval = defaultFactInterval);

    struct Snapshot {
        PendingBoundary boundary;
        std::vector<BrowseChange> changes; // unordered, shown and hidden alike
        bool isComplete = false;           // nothing is missing
        std::vector<EventRange> covered;
        std::uint64_t serial = 0;             // unique for each computed snapshot
        std::optional<std::int64_t> overflow; // if too many to list: a lower bound of the changed paths
        bool isCapped = false;                // `changes` are those that changed last
        platform::Time madeAt;

        friend bool operator==(const Snapshot&, const Snapshot&) = default;
    };
    using SharedSnapshot = std::shared_ptr<const Snapshot>;

    struct Inputs {
        const RecordingState& state;
        PendingBoundary boundary;
        std::optional<BrowseBackup> newest; // backup
        const EventTimeMap& clock;
        JournalStore& journal;
        PendingItems::Lookup lookup;
        std::string home;  // only changes in it count
        bool lists = true; // false: only their number is wanted
        FolderOverrides overrides;
    };
    /// Throws the journal's errors; the progress up to then is kept.
    SharedSnapshot snapshot(const Inputs& inputs);
    /// The last snapshot; null where there is none, or facts were recorded since.
    SharedSnapshot lastSnapshot();

    // MARK: Facts from the backup

    struct FactRequest {
        static constexpr std::size_t maxPaths = 5'000;

        PendingBoundary boundary;
        std::vector<std::string> paths; // ascending
    };
    /// The paths whose state in the newest backup is wanted, when it is time to ask. There is no other request until
    /// `recordFacts` was called for this one, whatever came of it.
    std::optional<FactRequest> nextFactRequest(platform::Time now);
    /// `states`: nothing where the backup could not be read. Returns how many states were used; the next snapshot
    /// includes them.
    std::int64_t recordFacts(const std::optional<BackupStates>& states, const FactRequest& request);

    // MARK: What a list shows

    using SharedChanges = std::shared_ptr<const std::vector<BrowseChange>>;
    /// The snapshot's changes as the classifier shows them, the latest first. `generation`: the classifier's; while it
    /// is unchanged, only new changes are classified.
    SharedChanges pendingChanges(
        const SharedSnapshot& snapshot, std::int64_t generation, const ChangeClassifier& classifier);

    struct GroupKey {
        std::uint64_t serial = 0;
        std::int64_t generation = 0;
        ChangeQuery query;
        std::vector<std::string> locations;
        std::int64_t remaining = 0; // the listing's room before the group

        friend bool operator==(const GroupKey&, const GroupKey&) = default;
    };
    struct KeptGroup {
        std::optional<ChangeGroup> group; // nothing: there is nothing to list
        std::int64_t remaining = 0;       // room after it
    };
    /// The cached group, if it was made for the same key.
    std::optional<KeptGroup> cachedGroup(const GroupKey& key);
    void keepGroup(GroupKey key, KeptGroup group);

private:
    /// What the events that were read belong to.
    struct Base {
        std::optional<std::string> store;
        PendingBoundary boundary;
        std::string folder;

        friend bool operator==(const Base&, const Base&) = default;
    };
    struct Last {
        RecordingState state;
        std::optional<std::int64_t> newest;
        EventTimeMap::Signature clock;
        SharedSnapshot snapshot;
    };
    struct Classified {
        std::int64_t generation = 0;
        SharedSnapshot snapshot;
        SharedChanges changes;
    };

    bool isLastStillTrue(const Inputs& inputs) const;
    void setBase(const Inputs& inputs);
    SharedSnapshot keep(const Inputs& inputs, const ReadingPlan& plan, std::vector<BrowseChange> changes);

    const double factInterval_;

    std::mutex lock_; // guards what follows
    std::optional<Base> base_;
    PendingEvents events_;
    std::uint64_t eventsGeneration_ = 0; // of which `items_` were made
    PendingItems items_;
    SharedOptional<BrowseBackup> newest_;
    std::uint64_t serial_ = 0;
    std::optional<Last> last_;

    std::optional<PendingBoundary> boundary_; // of `items_`
    bool isAsking_ = false;
    std::optional<platform::Time> lastRequest_;
    std::string askedThrough_; // the last path of that request

    std::optional<Classified> classified_;
    std::optional<std::pair<GroupKey, KeptGroup>> lastGroup_;
};

} // namespace corvane
