/*
 * Declares an event source that holds a volume and two qualities as its only state. The paths to
 * watch or replay come with each call.
 */
#pragma once

#include "Sources/Journal/Recording/EventSource.h"

namespace corvane {

/// The production `EventSource`: the event service, for one volume.
class FSEventsSource final : public EventSource {
public:
    FSEventsSource(std::string volumePath, platform::Quality liveQuality, platform::Quality replayQuality)
        : volume(std::move(volumePath)), liveQoS(liveQuality), replayQoS(replayQuality)
    {}

    // Used only to find the device whose store UUID is asked for; it does not limit the streams.
    std::string volume; // its mount point
    // For the recorders that liveStream makes; replays run with replayQoS.
    platform::Quality liveQoS;
    platform::Quality replayQoS;

    std::uint64_t currentEventID() const override;
    std::optional<std::string> storeUUID() const override;
    std::shared_ptr<LiveEventStream> liveStream(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice) const override;
    // This override hides the base's other overloads of the same name, so the using-declaration
    // after it brings them back. The same goes for oldestHistory.
    std::optional<std::uint64_t> replay(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice,
        const MovingDeadline& deadline) const override;
    using EventSource::replay;
    OldestHistoryProbe::Answer oldestHistory(const MovingDeadline& deadline) const override;
    using EventSource::oldestHistory;
};

} // namespace corvane
