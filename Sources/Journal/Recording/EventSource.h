#pragma once

#include "Sources/Journal/Recording/FSEventRecorder.h"
#include "Sources/Journal/Recording/OldestHistoryProbe.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace corvane {

/// A volume's events, live and from its history. Calls may come from any thread.
class EventSource {
public:
    virtual ~EventSource() = default;

    /// 0 if the event service has never been reached.
    virtual std::uint64_t currentEventID() const = 0;
    /// Names the history that the event IDs belong to.
    virtual std::optional<std::string> storeUUID() const = 0;

    /// A stream that is not yet started. `since` may be `FSEventRecorder::sinceNow`.
    virtual std::shared_ptr<LiveEventStream> liveStream(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice) const = 0;

    /// Replays the history after `since` through the handlers, blocking. Returns the ID of the history-done mark, or
    /// nothing if the deadline passed first. Throws if the replay can't be started.
    virtual std::optional<std::uint64_t> replay(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice,
        const MovingDeadline& deadline) const = 0;
    /// With a deadline `timeout` seconds from now.
    std::optional<std::uint64_t> replay(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice, double timeout) const
    {
        return replay(paths, since, std::move(onEvents), std::move(onNotice), platform::events::deadlineAfter(timeout));
    }

    /// Blocks until the history's oldest event is known or the deadline has passed.
    virtual OldestHistoryProbe::Answer oldestHistory(const MovingDeadline& deadline) const = 0;
    /// With a deadline 30 seconds from now.
    OldestHistoryProbe::Answer oldestHistory() const { return oldestHistory(platform::events::deadlineAfter(30)); }
};

} // namespace corvane
