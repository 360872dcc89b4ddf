#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Ports/LocalSnapshotSource.h"

#include <cstdint>
#include <memory>

namespace corvane {

class ChangeIndexStore;

/// Deletes old samples, except those that place a snapshot which still exists. Times are in seconds.
struct SamplePruning {
    std::shared_ptr<ChangeIndexStore> store;
    std::shared_ptr<LocalSnapshotSource> localSnapshots;
    double retention = 259200;
    double interval = 86400; // from one pruning to the next

    /// Returns the number of deleted samples. Throws what the snapshot source or the store throws, and then deletes
    /// nothing.
    std::int64_t prune(platform::Time now) const;
};

} // namespace corvane
