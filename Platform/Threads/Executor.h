#pragma once

#include <functional>

namespace platform {

using Action = std::function<void()>;

/// How urgent a thread's or queue's work is. The values are those that stored and logged settings use.
enum class Quality { userInteractive = 33, userInitiated = 25, utility = 17, background = 9, standard = -1 };

/// Something that runs actions one at a time, in their order: the main loop or a serial queue.
class Executor {
public:
    virtual ~Executor() = default;

    /// Runs `action` later, from any thread.
    virtual void post(Action action) = 0;

    /// Runs `action` once, `seconds` from now on the wall clock (time asleep counts); at once for 0 and below.
    /// `leeway` seconds of delay are welcome, so that timers can share a wake-up. It can't be cancelled: whoever may be
    /// gone by then is held weakly.
    virtual void postAfter(double seconds, Action action, double leeway = 0) = 0;

    /// The one whose action runs on this thread; null on threads of their own.
    static Executor* current();
};

} // namespace platform
