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
/// leave it open, from what the backup holds. It keeps what it found, so that asking again costs little.
///
/// May be used from several threads. `snapshot` may take long, and the others wait for it: none of them belongs on the
/// main thread.
class PendingTracker {
public:
    static constexpr std::size_t defaultPathLimit = 50'000;
    static constexpr double defaultFactInterval = 300; // seconds

    /// `maxPaths`: so many paths are listed at most. `factInterval`: between two requests for facts, at least.
    explicit PendingTracker(std::size_t maxPaths = defaultPathLimit, double factInterval = defaultFactInterval);

    struct Snapshot {
        PendingBoundary boundary;
        std::vector<BrowseChange> changes; // in no order, not yet told shown from hidden
        bool isComplete = false;           // nothing is missing
        std::vector<EventRange> covered;
        std::uint64_t serial = 0;             // another one for each snapshot that was worked out
        std::optional<std::int64_t> overflow; // at least so many paths changed: too many to list them all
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
    /// Failures are the journal's; what was found until then is not lost.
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
    /// `states`: nothing where the backup could not be read. Answers how many were of use; the next snapshot is then
    /// another one.
    std::int64_t recordFacts(const std::optional<BackupStates>& states, const FactRequest& request);

    // MARK: What a list shows

    using SharedChanges = std::shared_ptr<const std::vector<BrowseChange>>;
    /// The snapshot's changes as the classifier shows them, the latest first. `generation`: the classifier's; only
    /// changes that are new are classified while it stays.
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
    /// The last group that was kept, if it was made for the same.
    std::optional<KeptGroup> cachedGroup(const GroupKey& key);
    void keepGroup(GroupKey key, KeptGroup group);

private:
    /// What the events that were read belong to.
    struct Base {
        std::optional<std::string> store;
        std::uint64_t low = 0;
        std::string folder;
        std::int64_t backup = 0;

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
