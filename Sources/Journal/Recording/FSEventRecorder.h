#pragma once

#include "Platform/Events/EventStream.h"
#include "Platform/Threads/Semaphore.h"
#include "Platform/Threads/SerialQueue.h"
#include "Sources/Backups/ChangeEvent.h"
#include "Sources/Journal/Recording/LiveEventStream.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace corvane {

/// One stream of the event service, where file system changes enter the engine. It converts the stream's entries into
/// change events and notices and passes them to two handlers. The handlers run on the recorder's queue (on a temporary
/// recorder's queue during `stopCatchingUp`) and must not stop or release the recorder.
class FSEventRecorder final : public LiveEventStream {
public:
    /// A status notice of the stream, as opposed to a change.
    struct Notice {
        enum class Kind { historyDone, eventIDsWrapped, rootChanged, dropped, mount, unmount };

        Kind kind = Kind::historyDone;
        std::uint64_t eventID = 0;
        std::string path;          // may be empty
        bool isKernelDrop = false; // `dropped`: the changes are lost for good

        friend bool operator==(const Notice&, const Notice&) = default;
    };

    /// Its text is the case's name.
    class RecorderError : public std::runtime_error {
    public:
        enum class Kind { createFailed, startFailed };

        explicit RecorderError(Kind kind);
        Kind kind() const { return kind_; }

    private:
        Kind kind_;
    };

    /// Gets the events of one delivery: at least one, all from the same source.
    using EventsHandler = std::function<void(std::vector<ChangeEvent>)>;
    using NoticeHandler = std::function<void(const Notice&)>;
    /// Replays the history after an event ID. Returns the ID of the history-done mark, or nothing.
    using Replay = std::function<std::optional<std::uint64_t>(
        std::uint64_t since, EventsHandler onEvents, NoticeHandler onNotice)>;
    /// Starts a source of events and returns the function that stops it.
    using StartSource = std::function<std::function<void()>(EventsHandler onEvents, NoticeHandler onNotice)>;

    static constexpr std::uint64_t sinceNow = platform::events::sinceNow;

    struct Options {
        std::vector<std::string> paths;
        std::uint64_t sinceWhen = sinceNow;
        double latency = 0;
        platform::Quality quality = platform::Quality::standard;
        bool tracksDelivered = false; // remembers the delivered IDs, which `stopCatchingUp` needs
    };

    FSEventRecorder(Options options, EventsHandler onEvents, NoticeHandler onNotice);
    ~FSEventRecorder() override;

    /// Called once. Throws `RecorderError`.
    void start() override;

    /// Ends the stream, without any catch-up; no handler runs when it returns. With `flush`, what has happened so far
    /// is delivered first.
    void stop(bool flush);

    /// Ends the stream, then replays what it may not have delivered. Where it can't prove that nothing was lost, it
    /// sends a `dropped` notice for the first ID after the stream's start and returns false.
    bool stopCatchingUp(const MovingDeadline& deadline, const Replay& replay = {}, const StartSource& probe = {});
    bool stopCatchingUp(double timeout);

    void stop() override { stopCatchingUp(15); }
    void stopUntil(const MovingDeadline& deadline) override { stopCatchingUp(deadline); }

    /// Waits for the semaphore; false if the deadline, which may move, passed first.
    static bool waitForSignal(platform::Semaphore& semaphore, const MovingDeadline& deadline);

    /// Replays the history of `paths` and waits for its end: the ID at which the history was done, or nothing when the
    /// time-out passed first. Throws `RecorderError`.
    static std::optional<std::uint64_t> replay(const std::vector<std::string>& paths, std::uint64_t since,
        platform::Quality quality, double latency, double timeout, EventsHandler onEvents, NoticeHandler onNotice);
    static std::optional<std::uint64_t> replay(const std::vector<std::string>& paths, std::uint64_t since,
        platform::Quality quality, double latency, const MovingDeadline& deadline, EventsHandler onEvents,
        NoticeHandler onNotice);

    /// One delivery of the stream, on the recorder's queue.
    void receive(const std::vector<platform::events::Entry>& entries);

    std::uint64_t startID() const { return startID_; }

private:
    void endStream(const MovingDeadline* flushUntil);
    void sendNotices(const platform::events::Entry& entry, const std::string& path) const;

    const Options options_;
    const EventsHandler onEvents_;
    const NoticeHandler onNotice_;
    std::unique_ptr<platform::events::EventStream> stream_;
    std::uint64_t startID_ = 0;
    bool historyDone_;                     // on the queue
    std::vector<std::uint64_t> delivered_; // on the queue; IDs rise within a stream
    platform::SerialQueue queue_;          // last member: its actions use the others
};

} // namespace corvane
