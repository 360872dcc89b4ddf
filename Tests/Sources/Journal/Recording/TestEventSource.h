#pragma once

#include "Sources/Journal/Recording/EventSource.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace corvane {

/// An event service of a test's own: a history that grows when it is told to, and streams that deliver at once, on the
/// thread that makes the change.
class TestEventSource final : public EventSource {
public:
    using Notice = FSEventRecorder::Notice;

    explicit TestEventSource(std::uint64_t head = 100) : head_(head) {}

    /// A change and its ID.
    std::uint64_t change(const std::string& path);
    /// A change that live streams don't deliver before they stop.
    std::uint64_t changeLate(const std::string& path);
    /// A change that live streams never deliver; they say so.
    std::uint64_t changeDropped(const std::string& path);
    /// Something was lost for good; the history says so.
    std::uint64_t loseForGood();
    void announce(Notice::Kind kind);
    void renewStore(std::optional<std::string> uuid);

    // What goes wrong; to be set while nothing runs.
    bool isReachable = true;
    bool refusesStreams = false;
    bool replaysEnd = true;
    std::uint64_t oldest = 1;                                  // in the history
    std::optional<std::uint64_t> brokenFrom;                   // replays say that events were dropped from here on
    std::function<void()> whileStopping;                       // a live stream, before it catches up
    std::function<void(const MovingDeadline&)> whileReplaying; // before a replay ends
    std::function<void()> whileLookingBack;                    // for the oldest event

    std::vector<std::uint64_t> replays() const; // where they began
    int streams() const;                        // how many were started

    std::uint64_t currentEventID() const override;
    std::optional<std::string> storeUUID() const override;
    std::shared_ptr<LiveEventStream> liveStream(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice) const override;
    using EventSource::replay;
    std::optional<std::uint64_t> replay(const std::vector<std::string>& paths, std::uint64_t since,
        FSEventRecorder::EventsHandler onEvents, FSEventRecorder::NoticeHandler onNotice,
        const MovingDeadline& deadline) const override;
    using EventSource::oldestHistory;
    OldestHistoryProbe::Answer oldestHistory(const MovingDeadline& deadline) const override;

private:
    class Stream;
    struct Entry {
        std::uint64_t id;
        std::string path; // empty: a loss for good
    };

    std::uint64_t add(const std::string& path);
    std::vector<Entry> entriesAbove(std::uint64_t id) const;
    std::shared_ptr<Stream> stream() const;
    static void deliver(const Entry& entry, ChangeEvent::Source origin, const FSEventRecorder::EventsHandler& onEvents,
        const FSEventRecorder::NoticeHandler& onNotice);

    mutable std::mutex lock_;
    std::uint64_t head_;
    std::optional<std::string> uuid_ = "A";
    std::vector<Entry> history_;
    mutable std::weak_ptr<Stream> stream_; // the running one
    mutable std::vector<std::uint64_t> replays_;
    mutable int streams_ = 0;
};

} // namespace corvane
