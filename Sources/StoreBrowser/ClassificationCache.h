#pragma once

#include "Sources/Browse/Visibility/ChangeClassifier.h"
#include "Sources/StoreBrowser/BackupSummary.h"
#include "Sources/StoreBrowser/IndexCoverage.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace corvane {

/// The classified changes of backups, kept until the user's overrides or the visibility of a folder change. Either
/// starts a new generation, which empties the cache; lookups and stores of an older generation do nothing. The least
/// recently used summaries are evicted. Safe to use from several threads.
class ClassificationCache {
public:
    static constexpr std::size_t capacity = 400;
    static constexpr std::size_t evictedAtOnce = 100;

    struct Source {
        std::int64_t id = 0; // of the change set
        platform::Time builtAt;
        std::optional<std::string> under;

        friend auto operator<=>(const Source&, const Source&) = default;
    };
    struct SummaryKey {
        std::int64_t backup = 0;
        std::vector<Source> sources;
        std::optional<std::set<ChangeEntry::Change>> kinds;

        static SummaryKey of(std::int64_t backup, const std::vector<IndexCoverage::Source>& sources,
            std::optional<std::set<ChangeEntry::Change>> kinds);

        friend auto operator<=>(const SummaryKey&, const SummaryKey&) = default;
    };
    using SharedSummary = std::shared_ptr<const BackupSummary>;

    /// What one request classifies with.
    struct Context {
        ChangeClassifier classifier;
        std::int64_t generation = 0;
    };

    explicit ClassificationCache(std::shared_ptr<FinderVisibility> visibility) : visibility_(std::move(visibility)) {}

    /// Called once at the start of a request. It checks the flags of every remembered folder on the disk.
    Context context(const FolderOverrides& overrides);

    /// Null on a miss.
    SharedSummary cachedSummary(const SummaryKey& key, std::int64_t generation);
    void store(SharedSummary summary, const SummaryKey& key, std::int64_t generation);

    /// The number of generations that began because of the folders' visibility.
    std::int64_t visibilityResets() const;

private:
    struct Kept {
        SharedSummary summary;
        std::int64_t used = 0; // `clock_` at its last store or hit
    };

    void evict();

    const std::shared_ptr<FinderVisibility> visibility_;

    mutable std::mutex lock_; // guards what follows
    FolderOverrides overrides_;
    std::map<SummaryKey, Kept> summaries_;
    std::int64_t generation_ = 0;
    std::int64_t clock_ = 0;
    std::int64_t visibilityResets_ = 0;
};

} // namespace corvane
