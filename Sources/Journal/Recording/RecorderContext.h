#pragma once

#include "Platform/Foundation/Time.h"
#include "Platform/Threads/Semaphore.h"
#include "Sources/Base/EngineLog.h"
#include "Sources/Journal/Recording/EventSource.h"
#include "Sources/Journal/Recording/RecorderState.h"
#include "Sources/Journal/Store/JournalStore.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace corvane {

/// What live recording and gap filling share: the published state, and a write gate for the journal that closes when
/// the recorder stops.
class RecorderContext {
public:
    RecorderContext(std::shared_ptr<JournalStore> store, std::shared_ptr<const EventSource> source,
        RecorderConfiguration configuration, platform::Clock now, EngineLog log);

    const std::shared_ptr<JournalStore> store;
    const std::shared_ptr<const EventSource> source;
    const RecorderConfiguration configuration;
    const platform::Clock now;
    const EngineLog log;

    RecorderState state() const;
    void update(const std::function<void(RecorderState&)>& change);
    /// Logs an error and keeps it in the state.
    void fail(const std::string& text);

    /// Runs a write to the journal. Once the recorder has ended it returns false without writing. Throws what `change`
    /// throws.
    bool write(const std::function<void()>& change);
    /// Like `write`, but a failure is reported, its text between `before` and `after`, and returns false.
    bool write(const std::function<void()>& change, std::string_view before, std::string_view after = "");

    /// Publishes how far all watched paths are covered in this event store.
    void updateCoverageHead(const std::optional<std::string>& storeUUID);

    /// Sets the shutdown deadline, at which all waits for the event source give up.
    void endBy(const platform::Deadline& deadline);
    bool isEnding() const;
    /// `timeout` seconds from now, or the shutdown deadline if that is earlier.
    MovingDeadline deadlineAfter(double timeout) const;
    /// Closes the write gate, waiting for a write in progress.
    void end();

private:
    mutable std::mutex lock_;
    RecorderState state_;

    mutable std::mutex endingLock_;
    std::optional<platform::Deadline> endBy_;

    std::mutex writingLock_;
    bool hasEnded_ = false;
};

} // namespace corvane
