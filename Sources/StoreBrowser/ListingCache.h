#pragma once

#include "Sources/Browse/ChangeGroup.h"
#include "Sources/StoreBrowser/ClassificationCache.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

namespace corvane {

/// The finished groups of the change list, valid for one coverage. Another coverage starts a new epoch, which empties
/// the cache; lookups and stores of an older epoch do nothing. Safe to use from several threads.
class ListingCache {
public:
    /// A full cache is emptied as a whole.
    static constexpr std::size_t capacity = 400;

    struct GroupKey {
        ClassificationCache::SummaryKey summary;
        std::int64_t generation = 0; // of the classification
        BrowseBackup backup;
        std::int64_t taken = 0; // units that the group lists
        bool isCut = false;

        friend bool operator==(const GroupKey&, const GroupKey&) = default;
    };
    using SharedGroup = std::shared_ptr<const ChangeGroup>;

    std::int64_t coverageEpoch(const IndexCoverage& coverage);

    /// Null on a miss.
    SharedGroup group(const GroupKey& key, std::int64_t epoch) const;
    /// Replaces the group of the same summary.
    void store(const GroupKey& key, SharedGroup group, std::int64_t epoch);

private:
    struct CoverageState {
        std::vector<ChangeSetRecord> sets;
        std::vector<std::int64_t> allKeys;
        std::optional<std::set<std::int64_t>> existing;

        friend bool operator==(const CoverageState&, const CoverageState&) = default;
    };

    mutable std::mutex lock_; // guards what follows
    std::optional<CoverageState> coverage_;
    std::int64_t epoch_ = 0;
    std::map<ClassificationCache::SummaryKey, std::pair<GroupKey, SharedGroup>> groups_;
};

} // namespace corvane
