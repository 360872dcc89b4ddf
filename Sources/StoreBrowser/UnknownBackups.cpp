/*
 * Explains, for a backup whose changes the index lacks, what is missing and whether it can still
 * be supplied. The constructor narrows the scanner's scopes, or without a scanner those of the
 * coverage, to the ones that meet the locations, and the questions about scans then run over that
 * list. They compare a backup with the one listed before it, so an unlisted or the oldest backup
 * never counts as waiting for a scan. Coverage and locations are held by reference and must
 * outlive the object.
 */
#include "Sources/StoreBrowser/UnknownBackups.h"

#include "Sources/Base/EpochKey.h"

#include <algorithm>
#include <set>

namespace corvane {
namespace {

constexpr double horizonWithoutScanner = 3 * platform::durations::day;

/// A set that the indexer will build as soon as it learns the backup's boundary.
bool waitsForBoundary(const ChangeSetRecord& set)
{
    // With a test that calls no range pruned, the answer rests on the set's own record.
    const auto neverPruned = [](std::uint64_t, std::uint64_t) { return false; };
    return set.status == ChangeSetRecord::Status::pending &&
           unknownReasonForChangeSet(set, neverPruned) == UnknownReason::notRecorded;
}

} // namespace

UnknownBackups::UnknownBackups(const IndexCoverage& coverage, const IndexCoverage::Locations& locations,
    const std::optional<BackfillPlan::Context>& scanner, platform::Time now)
    : coverage_(coverage),
      locations_(locations),
      now_(now),
      hasScanner_(scanner.has_value()),
      hasLocalDisk_(scanner && scanner->localDisk),
      hasSeveralDestinations_(coverage.destinations().count >= 2 || (scanner && scanner->severalDestinations)),
      horizonStart_(epochKey(now - (scanner ? scanner->horizon : horizonWithoutScanner))),
      scopes_(scanner ? scanner->scopes : coverage.scopes())
{
    std::erase_if(scopes_, [&](const std::string& scope) { return !IndexCoverage::meets(scope, locations); });
}

std::vector<UnknownReason> UnknownBackups::reasons(std::int64_t key, const PrunedRangeTest& isPruned) const
{
    // The set merges equal reasons and sorts them by enum value, so the order in which
    // `UnknownReason` declares its values decides which reason comes first.
    std::set<UnknownReason> reasons;
    for (const ChangeSetRecord& set : coverage_.setsOf(key)) {
        if (!isComplete(set) && IndexCoverage::meets(set.scope, locations_))
            reasons.insert(unknownReasonForChangeSet(set, isPruned));
    }
    // At most one of these three is added. The second test already includes `awaitsScan`, so
    // `notScannedYet` is reached only when several destinations are not the obstacle.
    if (coverage_.longerSetAround(key, locations_))
        reasons.insert(UnknownReason::inLongerSet);
    else if (waitsForSingleDestination(key))
        reasons.insert(UnknownReason::severalDestinations);
    else if (hasScanner_ && awaitsScan(key))
        reasons.insert(UnknownReason::notScannedYet);

    if (reasons.empty())
        return {UnknownReason::notIndexedYet};
    return {reasons.begin(), reasons.end()};
}

bool UnknownBackups::waitsForSingleDestination(std::int64_t key) const
{
    return hasSeveralDestinations_ && !coverage_.longerSetAround(key, locations_) && awaitsScan(key);
}

bool UnknownBackups::awaitsScan(std::int64_t key) const
{
    const std::optional<std::int64_t> previous = previousListedKey(key);
    return previous && std::ranges::any_of(scopes_, [&](const std::string& scope) {
        return BackfillPlan::isUnbuilt(
            setOfScope(key, scope), {*previous, key}, horizonStart_, now_, coverage_.setsOfScope(scope));
    });
}

bool UnknownBackups::fillsInByItself(std::int64_t key) const
{
    const std::optional<std::int64_t> previous = previousListedKey(key);
    if (!hasLocalDisk_ || hasSeveralDestinations_ || !previous)
        return false;
    bool isMissingAny = false;
    for (const std::string& scope : scopes_) {
        const ChangeSetRecord* set = setOfScope(key, scope);
        if (set && isComplete(*set))
            continue;
        // A recorded set must start at the previous listed backup and still wait for its boundary.
        // Without a record, the backup must lie before the horizon: if that is three days, one
        // from four days ago qualifies and one from yesterday does not. A single scope that fails
        // makes the whole answer false.
        const bool willBeBuilt = set ? set->olderKey == *previous && waitsForBoundary(*set) : key < horizonStart_;
        if (!willBeBuilt || BackfillPlan::hasCompleteSetSpanning(key, coverage_.setsOfScope(scope)))
            return false;
        isMissingAny = true;
    }
    return isMissingAny;
}

/// Nothing for a backup that is not listed, and for the oldest one.
std::optional<std::int64_t> UnknownBackups::previousListedKey(std::int64_t key) const
{
    const auto& listed = coverage_.existing();
    if (!listed)
        return std::nullopt;
    const auto found = listed->find(key);
    // With 10, 20 and 30 listed, key 20 gives 10, while 10 and the unlisted 25 give nothing.
    return found == listed->end() || found == listed->begin() ? std::nullopt : std::optional(*std::prev(found));
}

const ChangeSetRecord* UnknownBackups::setOfScope(std::int64_t key, const std::string& scope) const
{
    const std::vector<ChangeSetRecord>& sets = coverage_.setsOf(key);
    const auto found = std::ranges::find(sets, scope, &ChangeSetRecord::scope);
    return found == sets.end() ? nullptr : &*found;
}

} // namespace corvane
