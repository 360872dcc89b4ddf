/*
 * Keeps classified summaries under a key of backup, sources and change kinds, for one generation
 * of overrides and folder visibility. A request calls `context` first and passes its generation to
 * `cachedSummary` and `store`, so a request that a newer generation overtook can neither read nor
 * fill the cache.
 */
#include "Sources/StoreBrowser/ClassificationCache.h"

#include <algorithm>

namespace corvane {

ClassificationCache::SummaryKey ClassificationCache::SummaryKey::of(std::int64_t backup,
    const std::vector<IndexCoverage::Source>& sources, std::optional<std::set<ChangeEntry::Change>> kinds)
{
    SummaryKey key{backup, {}, std::move(kinds)};
    // `builtAt` is part of the key, so a change set with the same ID but another build time misses
    // the older summary. Each set must have an ID.
    for (const IndexCoverage::Source& source : sources)
        key.sources.push_back({*source.set->id, source.set->builtAt, source.under});
    return key;
}

ClassificationCache::Context ClassificationCache::context(const FolderOverrides& overrides)
{
    // This runs before `lock_` is taken, so that checking folders on the disk doesn't hold up
    // lookups by other threads.
    const bool visibilityChanged = visibility_->revalidate();
    const std::lock_guard guard(lock_);
    if (visibilityChanged)
        ++visibilityResets_;
    if (visibilityChanged || overrides != overrides_) {
        overrides_ = overrides;
        summaries_.clear();
        ++generation_;
    }
    return {ChangeClassifier(visibility_->homeDirectory(), overrides, visibility_), generation_};
}

ClassificationCache::SharedSummary ClassificationCache::cachedSummary(const SummaryKey& key, std::int64_t generation)
{
    const std::lock_guard guard(lock_);
    const auto found = summaries_.find(key);
    if (generation != generation_ || found == summaries_.end())
        return nullptr;
    found->second.used = ++clock_;
    return found->second.summary;
}

void ClassificationCache::store(SharedSummary summary, const SummaryKey& key, std::int64_t generation)
{
    const std::lock_guard guard(lock_);
    if (generation != generation_)
        return;
    summaries_.insert_or_assign(key, Kept{std::move(summary), ++clock_});
    if (summaries_.size() > capacity)
        evict();
}

void ClassificationCache::evict()
{
    std::vector<std::int64_t> uses;
    for (const auto& entry : summaries_)
        uses.push_back(entry.second.used);
    // Called with `lock_` held and more than `capacity` entries. Each use has its own clock value,
    // so of 401 summaries exactly the 100 with the lowest values go and 301 stay.
    const auto firstKept = uses.begin() + evictedAtOnce;
    std::ranges::nth_element(uses, firstKept);
    std::erase_if(summaries_, [&](const auto& entry) { return entry.second.used < *firstKept; });
}

std::int64_t ClassificationCache::visibilityResets() const
{
    const std::lock_guard guard(lock_);
    return visibilityResets_;
}

} // namespace corvane
