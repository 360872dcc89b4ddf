#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/MergedBackupList.h"
#include "Sources/Base/CaseNames.h"
#include "Sources/Base/EventRange.h"
#include "Sources/Pipeline/IndexRunnerState.h"
#include "Sources/Pipeline/RetentionRunnerState.h"

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace corvane {

class BackupScanStore;
class ChangeIndexStore;
class JournalStore;

/// Checks the consistency of change index, scan store and journal.
namespace IndexInvariants {

using Keys = std::set<std::int64_t>; // of backups

/// Why a range of the journal still holds events.
enum class Reason {
    windowNotFinal, // a change set is still being made from it
    windowNewest,
    windowNextToUnsettled,
    windowFirstSet,
    bracket,
    unbuiltPair, // between two backups that have no set yet
    notBackedUpYet,
    givenUpUnknownEnd,
    beforeFirstKnownBoundary,
    noIndexYet,
    dueForPrune
};
constexpr auto caseNames(Reason)
{
    return std::to_array<std::string_view>(
        {"windowNotFinal", "windowNewest", "windowNextToUnsettled", "windowFirstSet", "bracket", "unbuiltPair",
            "notBackedUpYet", "givenUpUnknownEnd", "beforeFirstKnownBoundary", "noIndexYet", "dueForPrune"});
}

struct Report {
    platform::Time checkedAt;

    // Problems:
    std::int64_t unlistedEnds = 0; // ends of change sets that are no listed backup
    std::int64_t overlaps = 0;
    std::int64_t badSpanning = 0; // sets over several backups that are incomplete or not alone
    std::int64_t unlistedReads = 0;
    std::int64_t tagProblems = 0;
    std::int64_t staleBackupRows = 0;
    std::int64_t scanProblems = 0;
    std::int64_t orphanEvents = 0; // events that no set needs
    bool orphanEventsCapped = false;
    std::vector<EventRange> orphanRanges;

    // No problems:
    std::int64_t awaitingAcceptance = 0; // unlisted ends that the indexer will judge
    std::int64_t spanning = 0;
    std::int64_t awaitingRun = 0;
    std::int64_t unacceptedTags = 0;
    std::int64_t retiredStoreEvents = 0;
    std::map<Reason, std::int64_t> kept; // ranges of the journal

    std::vector<std::string> details; // a line for each finding

    bool isClean() const;
    /// Labels with their values, in a fixed order.
    std::vector<std::pair<std::string, std::string>> summary() const;

    friend bool operator==(const Report&, const Report&) = default;
};

/// How far events are counted.
struct Caps {
    std::int64_t eventsPerRange = 10'000'000;
    std::int64_t ranges = 100;

    friend bool operator==(const Caps&, const Caps&) = default;
};

/// Thrown on the main thread, because the check is a long read.
struct OnMainThread : std::logic_error {
    OnMainThread() : std::logic_error("the invariant check never runs on the main thread") {}
};

struct Inputs {
    ChangeIndexStore& store;
    JournalStore& journal;
    const MergedBackupList& list;
    platform::Time now;
    double minimumAge = 3 * 86'400;               // as the journal is pruned with
    std::optional<double> horizon = std::nullopt; // of the index
    IndexRunnerState indexRunner = {};
    RetentionRunnerState retention = {};
    BackupScanStore* scanStore = nullptr;             // may be missing
    std::optional<Keys> checksCleanup = std::nullopt; // what the scanner last took for listed when it cleaned up
    Caps caps = {};
};

/// Reads only. The caller holds the index lock, so that the change sets don't change meanwhile. Throws `OnMainThread`
/// and the errors of the stores: an unreadable store is never reported as consistent.
Report check(const Inputs& inputs);

} // namespace IndexInvariants
} // namespace corvane
