#pragma once

#include "Platform/Interface/Observed.h"
#include "Platform/Threads/Task.h"
#include "Sources/Versions/TextComparison.h"

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>

namespace corvane {

struct ComparisonKey {
    std::string older; // the file on the left
    std::string newer;
    std::int64_t generation = 0; // `Comparisons::macGeneration` when the key was made

    friend auto operator<=>(const ComparisonKey&, const ComparisonKey&) = default;
};

/// The line comparisons of one browser window, each worked out once and off the main thread. Main thread only.
class Comparisons {
public:
    /// Null until `compare` has finished for the key. Observed.
    std::shared_ptr<const TextComparison> comparison(const ComparisonKey& key) const;
    /// Starts the comparison, unless it is stored or running.
    void compare(const ComparisonKey& key);

    /// Observed.
    std::int64_t macGeneration() const { return macGeneration_; }
    /// This Mac's files may have changed: drops the stored comparisons and makes the views ask again.
    void invalidateMacComparisons();

private:
    platform::Task<> run(ComparisonKey key);

    platform::Observed<std::map<ComparisonKey, std::shared_ptr<const TextComparison>>> comparisons_;
    std::set<ComparisonKey> comparing_;
    platform::Observed<std::int64_t> macGeneration_{0};
    platform::OwnedTasks tasks_;
};

} // namespace corvane
