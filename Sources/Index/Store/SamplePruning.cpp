/*
 * Turns the dates of the local snapshots into time windows to keep before the store deletes
 * anything, so a failing source costs no samples.
 */
#include "Sources/Index/Store/SamplePruning.h"

#include "Sources/Index/BoundaryEstimator.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <algorithm>

namespace corvane {

std::int64_t SamplePruning::prune(platform::Time now) const
{
    std::vector<ChangeIndexStore::TimeRange> keep;
    std::ranges::transform(localSnapshots->dates(), std::back_inserter(keep), BoundaryEstimator::sampleWindow);
    return store->pruneSamples(now - retention, keep);
}

} // namespace corvane
