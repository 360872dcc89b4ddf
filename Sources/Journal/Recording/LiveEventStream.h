#pragma once

#include "Platform/Events/EventStream.h"

namespace corvane {

/// A deadline that may change during the wait.
using MovingDeadline = platform::events::MovingDeadline;

/// A stream of the volume's events that runs until it is stopped. Its handlers run on its own queue and must not stop
/// it.
class LiveEventStream {
public:
    virtual ~LiveEventStream() = default;

    /// Throws when the stream can't be created or started.
    virtual void start() = 0;

    /// Stops the stream after the handlers have received every event up to now, or a notice of what they missed. Takes
    /// at most 15 s.
    virtual void stop() = 0;
    virtual void stopUntil(const MovingDeadline& deadline) = 0;
};

} // namespace corvane
