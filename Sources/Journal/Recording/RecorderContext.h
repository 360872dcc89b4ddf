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

/// What live recording and gap filling share: what they tell of themselves, and the right to write into the journal,
/// which ends with the recorder's stop.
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

    /// Changes the journal; false once the recorder has ended, when nothing is changed. Throws what `change` throws.
    bool write(const std::function<void()>& change);
    /// The same, but a failure is reported between `before` and `after`; false then, too.
    bool write(const std::function<void()>& change, std::string_view before, std::string_view after = "");

    /// Publishes how far all watched paths are covered in this event store.
    void updateCoverageHead(const std::optional<std::string>& storeUUID);

    /// The recorder is to end by then: whatever waits for the event source gives up.
    void endBy(const platform::Deadline& deadline);
    bool isEnding() const;
    /// `timeout` seconds from now, or when the recorder has to end, whatever comes first.
    MovingDeadline deadlineAfter(double timeout) const;
    /// From now on nothing is written. Waits for a change that is being made.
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
