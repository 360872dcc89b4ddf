#pragma once

#include "Platform/Events/EventStream.h"

namespace corvane {

/// A deadline that may move while somebody waits for it.
using MovingDeadline = platform::events::MovingDeadline;

/// A stream of the volume's events that goes on until it is stopped. Its handlers run on a queue of its own; neither
/// stop may be called from there.
class LiveEventStream {
public:
    virtual ~LiveEventStream() = default;

    /// Throws when the stream can't be created or started.
    virtual void start() = 0;

    /// Stops the stream and sees to it that the handlers have got every event up to now, or a notice of what they
    /// missed. Takes 15 s at most.
    virtual void stop() = 0;
    virtual void stopUntil(const MovingDeadline& deadline) = 0;
};

} // namespace corvane
