#pragma once

#include "Platform/Foundation/Time.h"
#include "Sources/Backups/TMDestination.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Health/BackupSpan.h"
#include "Sources/Index/Store/ChangeIndexStore.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// Notices when a destination's oldest backup has changed and records it in the change index, as a history of how far
/// back the backups went. Not thread-safe.
class OldestBackupTracker {
public:
    using Destinations = std::vector<TMDestination>;

    OldestBackupTracker(std::function<Destinations()> destinations, std::shared_ptr<ChangeIndexStore> store,
        platform::Clock now, EngineLog log)
        : destinations_(std::move(destinations)), store_(std::move(store)), now_(std::move(now)), log_(std::move(log))
    {}

    /// The destinations as they are now; nothing where they can't be read.
    std::optional<Destinations> track();

private:
    struct Memory {
        std::map<std::string, BackupSpan::Known> seen;
        std::map<std::string, platform::Time> storedAt; // when a destination was last confirmed in the index
    };

    void record(const Destinations& destinations);
    void recall(Memory& memory, const Destinations& destinations) const;
    void logMove(const BackupSpan::Move& move) const;

    const std::function<Destinations()> destinations_;
    const std::shared_ptr<ChangeIndexStore> store_;
    const platform::Clock now_;
    const EngineLog log_;
    Memory memory_; // only what was stored in the index
    std::optional<std::string> lastError_;
};

} // namespace corvane
