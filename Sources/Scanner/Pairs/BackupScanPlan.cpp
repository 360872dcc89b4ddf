/*
 * Decides when the next check of a journal set is due and which pair it takes. The functions keep
 * no state: the caller turns records into candidates, derives the interval from earlier outcomes
 * and passes both to nextPairCheck.
 */
#include "Sources/Scanner/Pairs/BackupScanPlan.h"

#include <algorithm>

namespace corvane {

using IndexedPair = BackupScanPlan::IndexedPair;

std::vector<IndexedPair> BackupScanPlan::pairsWithSetID(
    const std::vector<ChangeSetRecord>& records, const std::string& scope)
{
    std::vector<IndexedPair> pairs;
    for (const ChangeSetRecord& record : records) {
        if (record.id)
            pairs.push_back({scope, record.olderKey, record.newerKey, *record.id});
    }
    return pairs;
}

double BackupScanPlan::checkInterval(
    const std::vector<std::string>& outcomes, std::int64_t relaxAfter, double interval, double relaxedInterval)
{
    // base() of the reverse match points just behind the last mismatch, or at the beginning if
    // there is none. After ok, mismatch, ok, failed, partial the count is 2, since a failed check
    // neither counts nor resets.
    const auto lastMismatch = std::find(outcomes.rbegin(), outcomes.rend(), "mismatch").base();
    const std::int64_t good =
        std::count_if(lastMismatch, outcomes.end(), [](const std::string& outcome) { return outcome != "failed"; });
    return good >= relaxAfter ? relaxedInterval : interval;
}

std::optional<IndexedPair> BackupScanPlan::nextPairCheck(const std::vector<IndexedPair>& candidates,
    const std::set<std::int64_t>& listed, const std::set<BackfillPlan::PairKeys>& checked,
    std::optional<platform::Time> lastCheck, platform::Time now, double interval)
{
    // A last check dated in the future doesn't block, so a clock that was set back can't stall the
    // checks.
    if (lastCheck && *lastCheck <= now && now - *lastCheck < interval)
        return std::nullopt;
    const IndexedPair* best = nullptr;
    for (const IndexedPair& pair : candidates) {
        if (listed.count(pair.olderKey) == 0 || listed.count(pair.newerKey) == 0 || checked.count(pair.keys()) > 0)
            continue;
        // Compares the newer key first, then the older one: (300, 200) wins over (300, 100).
        if (!best || std::pair(best->newerKey, best->olderKey) < std::pair(pair.newerKey, pair.olderKey))
            best = &pair;
    }
    return best ? std::optional(*best) : std::nullopt;
}

} // namespace corvane
