#pragma once

#include <functional>

namespace platform {

using Action = std::function<void()>;

/// How urgent a thread's or queue's work is. The values are those that stored and logged settings use.
enum class Quality { userInteractive = 33, userInitiated = 25, utility = 17, background = 9, standard = -1 };

/// Something that runs actions one at a time, in their order: the main loop or a serial queue. An exception that leaves
/// an action ends the program.
class Executor {
public:
    virtual ~Executor() = default;

    /// Runs `action` later, from any thread.
    virtual void post(Action action) = 0;

    /// Runs `action` once, `seconds` from now on the wall clock (time asleep counts); at once for 0 and below.
    /// `leeway` seconds of delay are welcome, so that timers can share a wake-up. It can't be cancelled: whoever may be
    /// gone by then is held weakly.
    virtual void postAfter(double seconds, Action action, double leeway = 0) = 0;

    /// Posts like `post`, but may outlive the executor: false says that it is gone and the action won't run.
    using Poster = std::function<bool(Action)>;
    virtual Poster poster() = 0;

    /// The one whose action runs on this thread. The main thread's is the main loop at all times; threads of their own
    /// have none.
    static Executor* current();

    /// Says that this thread runs the executor's actions until the end of the scope. For executors alone.
    class Running {
    public:
        explicit Running(Executor& executor);
        ~Running();
        Running(const Running&) = delete;
        Running& operator=(const Running&) = delete;

    private:
        Executor* previous_;
    };
};

} // namespace platform
