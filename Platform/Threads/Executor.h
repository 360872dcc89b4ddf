#pragma once

#include <functional>

namespace platform {

using Action = std::function<void()>;

/// The quality of service of a thread or queue. The values are those that stored and logged settings use.
enum class Quality { userInteractive = 33, userInitiated = 25, utility = 17, background = 9, standard = -1 };

/// Something that runs actions one at a time, in their order: the main loop or a serial queue. An exception that leaves
/// an action ends the program.
class Executor {
public:
    virtual ~Executor() = default;

    /// Runs `action` later, from any thread.
    virtual void post(Action action) = 0;

    /// Runs `action` once, `seconds` from now, time asleep included, whatever the clock is set to; at once for 0 and
    /// below. It may be up to `leeway` seconds late, so that wake-ups can be coalesced. It can't be cancelled, so
    /// capture weak references to objects that may be gone by then.
    virtual void postAfter(double seconds, Action action, double leeway = 0) = 0;

    /// Posts like `post`, but may outlive the executor: false says that it is gone and the action won't run.
    using Poster = std::function<bool(Action)>;
    virtual Poster poster() = 0;

    /// The executor whose action runs on this thread. Always the main loop on the main thread; null on plain threads.
    static Executor* current();

    /// Makes the executor current on this thread until the end of the scope. Only for executors' implementations.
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
