#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/Disks/LocalSnapshot.h"

#include <vector>

namespace corvane {

/// How the engine learns which local snapshots there are. Calls block, may come from any thread, and throw on failure.
class LocalSnapshotSource {
public:
    virtual ~LocalSnapshotSource() = default;

    virtual std::vector<platform::Time> dates() = 0;
    virtual std::vector<LocalSnapshot> snapshots() = 0;
};

} // namespace corvane
