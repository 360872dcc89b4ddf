#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/BackupPoint.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Index/ChangeSetRecord.h"
#include "Sources/Journal/Store/RetiredStorePurge.h"

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace corvane {

class ChangeIndexStore;
class JournalStore;

/// Keeps the journal small: events are deleted once the change index no longer needs them.
///
/// A plan says which events may be deleted, and why the others stay. It is conservative: a change set's events are
/// deleted only when the set and both of its neighbours are settled, or when the set is old and can't ever be built; a
/// range that several scopes need is deleted only when all of them allow it.
struct JournalRetention {
    using Keys = std::set<std::int64_t>; // of backups
    using SetsByScope = std::map<std::string, std::vector<ChangeSetRecord>>;

    // MARK: Planning

    struct Rules {
        platform::Time now;
        bool allowEstimated = true;               // whether sets with estimated boundaries count as settled
        double minimumAge = 259'200;              // seconds; younger sets are left alone
        double giveUpAge = 259'200;               // after which a set that can't be built is given up
        std::optional<Keys> listedKeys;           // the backups that there are; nothing where the list can't be read
        std::optional<double> appHorizon;         // seconds; older sets are not built any more
        std::optional<std::int64_t> destinations; // how many of them hold backups
        bool isMerged = false;                    // whether the list is that of all destinations
    };

    struct Plan {
        std::vector<EventRange> ranges; // to delete; sorted and disjoint
        std::vector<std::string> scopes;
        std::vector<std::string> notes;          // one for each scope, and one on what lies below the oldest backup
        std::vector<std::int64_t> estimatedSets; // IDs of sets that can't be made again with exact boundaries
        std::vector<std::int64_t> givenUpSets;   // IDs of sets that can't be made at all
        friend bool operator==(const Plan&, const Plan&) = default;
    };

    /// Why a set's events stay.
    enum class Keep {
        notFinal,
        newest,
        previousUnsettled,
        firstNotFromOldest, // it may still be extended backwards
        nextUnsettled,
        bracket // later sets begin inside of it
    };
    friend constexpr auto caseNames(Keep)
    {
        return std::to_array<std::string_view>(
            {"notFinal", "newest", "previousUnsettled", "firstNotFromOldest", "nextUnsettled", "bracket"});
    }

    struct Verdict {
        ChangeSetRecord set;
        std::optional<EventRange> deletable;
        std::optional<Keep> kept;               // of the set, or of what lies above `deletable`
        std::uint64_t floor = EventRange::open; // the first event ID of the later sets
        bool isGivenUp = false;
        friend bool operator==(const Verdict&, const Verdict&) = default;
    };

    /// The events below the oldest backup that there is.
    struct BelowOldest {
        enum class Reason {
            destinations, // another destination's backups may return
            applies,
            noList,
            boundaryUnknown,
            tooYoung,
            nextBoundaryUnknown,
            setStartsBefore,
            nothingBelow
        };
        struct Why {
            Reason reason;
            std::optional<std::int64_t> destinations = std::nullopt; // for that reason
            friend bool operator==(const Why&, const Why&) = default;
        };

        std::optional<EventRange> range;
        std::string note;
        Why why;
        std::optional<std::int64_t> key; // of that backup
        friend bool operator==(const BelowOldest&, const BelowOldest&) = default;
    };

    struct Explanation {
        Plan plan;
        std::map<std::string, std::vector<Verdict>> verdicts; // by scope, in the order of the backups
        std::map<std::string, std::vector<EventRange>> givenUpRuns;
        std::optional<BelowOldest> below;
    };

    /// `backups` are those that the index knows, `storeUUID` is the event store that the journal records.
    static Explanation plan(const SetsByScope& sets, const std::vector<BackupPoint>& backups,
        const std::optional<std::string>& storeUUID, const Rules& rules);
    /// The plan for what the index holds at this moment; it fails where that can't be read.
    static Plan planFromIndex(ChangeIndexStore& index, const std::optional<std::string>& storeUUID, const Rules& rules);

    // MARK: Running

    struct Report {
        Plan plan;
        bool dryRun = false;
        std::int64_t events = 0; // without those of the purge
        std::int64_t nodes = 0;
        std::int64_t coverageRows = 0; // that the plan changes
        std::int64_t estimatedSetsNoted = 0;
        std::int64_t givenUpSetsNoted = 0;
        std::optional<std::int64_t> bytes; // freed inside the file; nothing if unknown
        std::optional<RetiredStorePurge> storePurge;
        std::int64_t vacuumedBytes = 0; // that the file system got back
        double seconds = 0;
        friend bool operator==(const Report&, const Report&) = default;
    };

    using LiveHead = std::function<std::uint64_t()>;

    struct Work {
        LiveHead liveHead;   // the event service's newest ID; where it is missing, retired event stores are left alone
        bool dryRun = false; // only counts what would be deleted
        double pause = 0.1;  // seconds between two batches, in which others may write
        std::int64_t deleteBatch = 10'000; // events
        std::int64_t nodeBatch = 5'000;
        std::int64_t vacuumStep = 2'560; // pages
    };
    /// One pass over journal and index; no other writer may change the change sets meanwhile. A failure ends the pass
    /// without undoing it, and the next pass is due at once. Nothing is deleted unless every input of the plan could be
    /// read.
    static Report prune(JournalStore& journal, ChangeIndexStore& index, const Rules& rules, const Work& work);

    /// Whether the last pass is `interval` seconds ago, or a retired event store waits to be purged.
    static bool isDue(JournalStore& journal, platform::Time now, const LiveHead& liveHead, double interval = 86'400);

    /// "retired FSEvents store(s) …"; nothing where there was nothing to say.
    static std::optional<std::string> purgeSummary(const RetiredStorePurge& purge);

    // MARK: Backups that nothing needs

    /// Backups that the index remembers without need: older than 30 days, not in `keep`, in no change set, and with no
    /// events in the journal. Nothing where the journal doesn't know its event store.
    static std::optional<std::vector<std::int64_t>> staleBackupRows(
        JournalStore& journal, ChangeIndexStore& index, const Keys& keep, platform::Time now);
    /// Deletes the stale backup rows and returns their number. Does nothing without keys to keep, since the list could
    /// not be read then.
    static std::int64_t pruneBackupRows(
        JournalStore& journal, ChangeIndexStore& index, const std::optional<Keys>& keep, platform::Time now);

    /// An empty list is treated as unreadable.
    static std::optional<Keys> backupKeys(const std::vector<platform::Time>& dates);
};

} // namespace corvane
