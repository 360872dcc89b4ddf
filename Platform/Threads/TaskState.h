#pragma once

#include "Platform/Threads/Executor.h"
#include "Platform/Threads/TaskLocal.h"

#include <atomic>
#include <coroutine>
#include <exception>
#include <memory>
#include <mutex>
#include <vector>

namespace platform {

/// A started task: its chain of coroutines, where it runs, whether it was cancelled. Made by `start`; the rest of a
/// program knows it through `TaskHandle`.
///
/// The outermost coroutine belongs to the state, each inner one to the expression that awaits it. While the task waits,
/// one `Turn` has the right to resume it; if that `Turn` or the task's owner is destroyed, the suspended coroutines are
/// destroyed with their locals.
class TaskState : public std::enable_shared_from_this<TaskState> {
public:
    explicit TaskState(Executor& executor);
    ~TaskState();
    TaskState(const TaskState&) = delete;
    TaskState& operator=(const TaskState&) = delete;

    /// The task that runs on this thread; null outside tasks.
    static TaskState* current();

    /// From any thread; once.
    void cancel();
    bool isCancelled() const { return isCancelled_; }
    bool isFinished() const { return isFinished_; }

    /// Starts the task with `outermost`, taking ownership of it.
    void begin(std::coroutine_handle<> outermost);
    /// Cancels and ends the task now; one that is running ends at its next co_await. On the task's executor, or
    /// when that is gone.
    void abandon();
    bool isAbandoned() const { return isAbandoned_; }

    /// Sets the coroutine to resume once the calling one has suspended.
    void continueWith(std::coroutine_handle<> coroutine) { next_ = coroutine; }
    void finish(std::exception_ptr error);

    class Turn;
    /// Suspends the task until the turn is used.
    Turn waitAt(std::coroutine_handle<> coroutine);

private:
    friend class CancelHandler;
    struct Handler;

    void post();
    void run();
    bool beginRun();
    bool endRun(std::coroutine_handle<>& ended);
    void destroy(std::coroutine_handle<> ended);

    const Executor::Poster poster_;
    LocalValues locals_;

    // Used while the task runs, on its executor:
    std::coroutine_handle<> next_;
    std::coroutine_handle<> waiting_;
    std::exception_ptr error_;

    // Once the executor is gone, the thread that can't post any more ends the task: these need the lock.
    std::mutex mutex_;
    std::coroutine_handle<> outermost_;
    bool isRunning_ = false;
    bool isDue_ = false;
    std::vector<std::shared_ptr<Handler>> handlers_;

    std::atomic<bool> isAbandoned_ = false;
    std::atomic<bool> isFinished_ = false;
    std::atomic<bool> isCancelled_ = false;
};

class TaskState::Turn {
public:
    Turn() = default;
    explicit Turn(std::shared_ptr<TaskState> task) : task_(std::move(task)) {}
    Turn(Turn&&) = default;
    Turn& operator=(Turn&&) = delete;
    ~Turn();

    /// Resumes the task on its executor.
    void use();

private:
    std::shared_ptr<TaskState> task_;
};

/// Calls `action` when the running task is cancelled, on the thread that cancels; at once if it is cancelled already,
/// never outside tasks. The destructor waits for a call that is under way, so the action must not take a lock that is
/// held while the handler is destroyed.
class CancelHandler {
public:
    explicit CancelHandler(Action action);
    ~CancelHandler();
    CancelHandler(const CancelHandler&) = delete;
    CancelHandler& operator=(const CancelHandler&) = delete;

private:
    TaskState* const task_;
    std::shared_ptr<TaskState::Handler> handler_;
};

} // namespace platform
