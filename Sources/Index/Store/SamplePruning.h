#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Ports/LocalSnapshotSource.h"

#include <cstdint>
#include <memory>

namespace corvane {

class ChangeIndexStore;

/// Forgets old samples, all but those that place a snapshot which is still there. Times are in seconds.
struct SamplePruning {
    std::shared_ptr<ChangeIndexStore> store;
    std::shared_ptr<LocalSnapshotSource> localSnapshots;
    double retention = 259200;
    double interval = 86400; // from one pruning to the next

    /// Answers how many are gone. Throws what the snapshots' source and the store throw, and then all are still there.
    std::int64_t prune(platform::Time now) const;
};

} // namespace corvane
