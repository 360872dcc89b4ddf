#pragma once

#include "Sources/Browse/ChangeListRow.h"
#include "Sources/Browse/Glance/GlanceItem.h"
#include "Sources/Pending/EventTimeMap.h"

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace corvane {

class ChangeIndexStore;
class IndexCoverage;
class JournalStore;
class TimeCache;

/// When listed changes happened: the time of each path's last event in the window of its change set.
class ChangeTimes {
public:
    /// Asks the cache, then the journal for all misses at once. Never fails. `journal` may be null.
    ChangeTimes(const std::vector<BrowseChange>& changes, const IndexCoverage& coverage, ChangeIndexStore& store,
        JournalStore* journal, TimeCache& cache);

    /// False where a time was looked for in vain. A change without a window in the current event store is settled: it
    /// will never have a time.
    bool isSettled(const BrowseChange& change) const { return untimed_.empty() || !untimed_.contains(change.id()); }

    /// These write the times that were found, at any depth, and leave the other changes as they are.
    void apply(BrowseChange& change) const;
    void apply(std::vector<ChangeListRow>& rows) const;
    void apply(std::vector<GlanceItem>& items) const;

private:
    std::unordered_map<std::string, ChangeTime> times_; // by the change's ID
    std::unordered_set<std::string> untimed_;
};

} // namespace corvane
