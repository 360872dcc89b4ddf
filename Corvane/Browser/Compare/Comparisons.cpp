/*
 * Keeps finished text comparisons by key: `compare` starts a task, `run` does the work through
 * `BlockingWork` and stores the result, and `comparison` looks it up.
 */
#include "Corvane/Browser/Compare/Comparisons.h"

#include "Sources/Backups/Disks/DatalessFlag.h"
#include "Sources/Base/BlockingWork.h"

namespace corvane {

std::shared_ptr<const TextComparison> Comparisons::comparison(const ComparisonKey& key) const
{
    const auto found = comparisons_->find(key);
    return found == comparisons_->end() ? nullptr : found->second;
}

void Comparisons::compare(const ComparisonKey& key)
{
    // The insertion also claims the key, so a second call while the task runs starts nothing.
    if (!comparisons_->contains(key) && comparing_.insert(key).second)
        tasks_.start([this, key] { return run(key); });
}

platform::Task<> Comparisons::run(ComparisonKey key)
{
    constexpr std::size_t keptBeforeTrimming = 100;
    const auto work = [key] {
        return DatalessFlag::withoutMaterializing(
            [&] { return std::make_shared<const TextComparison>(TextComparison::compare(key.older, key.newer, {})); });
    };
    const auto result = co_await BlockingWork::run("Text comparison", platform::Quality::userInitiated, work);
    comparing_.erase(key);
    comparisons_.edit([&](auto& stored) {
        // Entries of the current generation survive trimming, so the map can hold more than 100.
        if (stored.size() > keptBeforeTrimming)
            std::erase_if(stored, [this](const auto& entry) { return entry.first.generation != macGeneration(); });
        stored.insert_or_assign(key, result);
    });
}

void Comparisons::invalidateMacComparisons()
{
    // A comparison still running lands under its old generation, where new keys do not find it.
    macGeneration_ = macGeneration() + 1;
    comparisons_.set({});
}

} // namespace corvane
