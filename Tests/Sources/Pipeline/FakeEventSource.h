/*
 * Answers like the event service of a quiet volume: the newest event ID and the store UUID are
 * plain fields that a test can change, live streams deliver nothing, and replays and history
 * probes return empty answers.
 */
#pragma once

#include "Sources/Journal/Recording/EventSource.h"

#include <functional>
#include <memory>
#include <utility>

namespace corvane {

/// An event service on a volume where nothing happens.
struct FakeEventSource : EventSource {
    std::uint64_t head = 500;
    std::optional<std::string> uuid = "A";
    mutable std::function<void()> whenAsked; // for the event store, the next time

    using EventSource::oldestHistory;
    using EventSource::replay;

    std::uint64_t currentEventID() const override { return head; }
    std::optional<std::string> storeUUID() const override
    {
        // The hook is emptied before it is called, so it runs once, even if it throws or asks for
        // the UUID itself.
        if (const auto action = std::exchange(whenAsked, nullptr))
            action();
        return uuid;
    }
    std::shared_ptr<LiveEventStream> liveStream(const std::vector<std::string>&, std::uint64_t,
        FSEventRecorder::EventsHandler, FSEventRecorder::NoticeHandler) const override
    {
        struct Stream : LiveEventStream {
            void start() override {}
            void stop() override {}
            void stopUntil(const MovingDeadline&) override {}
        };
        return std::make_shared<Stream>();
    }
    std::optional<std::uint64_t> replay(const std::vector<std::string>&, std::uint64_t, FSEventRecorder::EventsHandler,
        FSEventRecorder::NoticeHandler, const MovingDeadline&) const override
    {
        return std::nullopt;
    }
    OldestHistoryProbe::Answer oldestHistory(const MovingDeadline&) const override { return {}; }
};

} // namespace corvane
