/*
 * Keeps finished groups under one lock while the coverage stays equal. Callers get an epoch from
 * `coverageEpoch` and hand it to `group` and `store`, so work begun under an older coverage
 * neither reads nor fills the newer cache.
 */
#include "Sources/StoreBrowser/ListingCache.h"

namespace corvane {

std::int64_t ListingCache::coverageEpoch(const IndexCoverage& coverage)
{
    CoverageState state{coverage.sets(), coverage.allKeys(), coverage.existing()};
    const std::lock_guard guard(lock_);
    if (coverage_ != state) {
        coverage_ = std::move(state);
        groups_.clear();
        ++epoch_;
    }
    return epoch_;
}

ListingCache::SharedGroup ListingCache::group(const GroupKey& key, std::int64_t epoch) const
{
    const std::lock_guard guard(lock_);
    const auto found = groups_.find(key.summary);
    return epoch == epoch_ && found != groups_.end() && found->second.first == key ? found->second.second : nullptr;
}

void ListingCache::store(const GroupKey& key, SharedGroup group, std::int64_t epoch)
{
    const std::lock_guard guard(lock_);
    if (epoch != epoch_)
        return;
    // Erased before the size check, so that replacing one of 400 groups does not empty the cache.
    groups_.erase(key.summary);
    if (groups_.size() >= capacity)
        groups_.clear();
    groups_.emplace(key.summary, std::pair(key, std::move(group)));
}

} // namespace corvane
