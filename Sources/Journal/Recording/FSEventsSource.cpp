/*
 * Connects the EventSource interface to the event service: live streams and replays go to
 * FSEventRecorder, the store's identity to FSEventsDevice and the age of the history to
 * OldestHistoryProbe.
 */
#include "Sources/Journal/Recording/FSEventsSource.h"

#include "Platform/Events/EventStream.h"
#include "Sources/Journal/Recording/FSEventsDevice.h"

namespace corvane {

std::uint64_t FSEventsSource::currentEventID() const { return platform::events::currentEventID(); }

// Looked up anew at each call, so a caller can compare the values from before and after a replay.
std::optional<std::string> FSEventsSource::storeUUID() const
{
    const auto device = FSEventsDevice::deviceID(volume);
    return device ? FSEventsDevice::storeUUID(*device) : std::nullopt;
}

std::shared_ptr<LiveEventStream> FSEventsSource::liveStream(const std::vector<std::string>& paths, std::uint64_t since,
    FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice) const
{
    // The caller has to start the stream. Delivered IDs are tracked because its plain stop catches
    // up, and without them it would pass on every replayed change a second time.
    return std::make_shared<FSEventRecorder>(
        FSEventRecorder::Options{
            .paths = paths, .sinceWhen = since, .latency = 1, .quality = liveQoS, .tracksDelivered = true},
        std::move(onEvents), std::move(onNotice));
}

std::optional<std::uint64_t> FSEventsSource::replay(const std::vector<std::string>& paths, std::uint64_t since,
    FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice,
    const MovingDeadline& deadline) const
{
    return FSEventRecorder::replay(paths, since, replayQoS, 0.5, deadline, std::move(onEvents), std::move(onNotice));
}

OldestHistoryProbe::Answer FSEventsSource::oldestHistory(const MovingDeadline& deadline) const
{
    return OldestHistoryProbe::run(deadline, 3);
}

} // namespace corvane
