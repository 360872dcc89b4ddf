#pragma once

#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Journal/Recording/CoverageTracker.h"
#include "Sources/Journal/Recording/FSEventRecorder.h"
#include "Sources/Journal/Recording/RecorderContext.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// One run of a live stream: writes the delivered events into the journal and tracks their coverage. The two public
/// functions are the stream's handlers; they may run on different queues, but never concurrently.
class LiveSegment {
public:
    /// Requests the end of the segment after a break in its delivery. False if that was already requested.
    using EndSoon = std::function<bool()>;

    LiveSegment(std::shared_ptr<RecorderContext> context, std::uint64_t start, std::optional<std::string> storeUUID,
        std::int64_t generation, EndSoon endSoon);

    void take(const std::vector<ChangeEvent>& events);
    void take(const FSEventRecorder::Notice& notice);

    const std::uint64_t start;
    const std::optional<std::string> storeUUID; // the event store that is recorded
    const std::int64_t generation;              // the journal's prune generation at the start
    CoverageTracker tracker;

private:
    void takeDrop(std::uint64_t id);
    void takeKernelDrop(std::uint64_t id);

    const std::shared_ptr<RecorderContext> context_;
    const EndSoon endSoon_;
    std::atomic<bool> hasOpenHole_ = false;
};

} // namespace corvane
