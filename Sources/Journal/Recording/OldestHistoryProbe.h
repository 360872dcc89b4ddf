#pragma once

#include "Sources/Journal/Recording/FSEventRecorder.h"

#include <cstdint>
#include <optional>

namespace corvane {

/// Finds the oldest event that the volume's history still holds.
struct OldestHistoryProbe {
    struct Answer {
        std::optional<std::uint64_t> oldest; // nothing: the history can't tell

        friend bool operator==(const Answer&, const Answer&) = default;
    };
    static constexpr Answer noAnswer{};

    std::optional<Answer> answer; // nothing: not decided yet

    /// Feeds a delivery or a notice to an undecided probe. True if that decided it.
    bool noteEvents(const std::vector<ChangeEvent>& events);
    bool noteNotice(const FSEventRecorder::Notice& notice);

    /// Blocks until the history has answered or the deadline has passed. Throws `FSEventRecorder::RecorderError`.
    static Answer run(const MovingDeadline& deadline, int attempts);
    static Answer run(double timeout, int attempts);
    /// With another source of events.
    static Answer run(const MovingDeadline& deadline, int attempts, const FSEventRecorder::StartSource& start);

    friend bool operator==(const OldestHistoryProbe&, const OldestHistoryProbe&) = default;
};

} // namespace corvane
