#pragma once

#include "Platform/Threads/TaskState.h"

#include <concepts>
#include <coroutine>
#include <exception>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

/// Work that waits without blocking its thread. A function that returns a `Task` is a coroutine: it runs when it is
/// awaited or started, always on one executor, and `co_await` comes back to that executor whatever thread the answer
/// came from. Other actions run there during a suspension, so check state again after each `co_await`.
///
///     Task<> Model::load()
///     {
///         const auto read = [store = store_] { return store->read(); };
///         const Listing listing = co_await BlockingWork::run("Listing", Quality::userInitiated, read);
///         show(listing);
///     }
///     ...
///     tasks_.start([this] { return load(); });    // `OwnedTasks tasks_;` is Model's last member
///
/// Three habits keep coroutines sound:
/// - Parameters by value: the coroutine keeps those; a reference may be gone when it goes on.
/// - A lambda that is itself a coroutine loses its captures unless it is kept. `start` keeps what it is given; anywhere
///   else, give a lambda's values as parameters.
/// - Nothing in braces inside a co_await expression, neither a lambda that captures objects by value nor a struct with
///   its members: GCC 12 destroys them twice. Name it in a statement before, as above. (References, numbers and objects
///   made by a constructor are fine.)
namespace platform {

/// Thrown by work that stops because its task was cancelled. A started task may end with it.
class TaskCancelled : public std::exception {
public:
    const char* what() const noexcept override { return "cancelled"; }
};

/// Whether a function given to something that is awaited survives GCC 12: see above.
template <class Function>
inline constexpr bool isSafeInAwait =
    std::is_lvalue_reference_v<Function> || std::is_trivially_copyable_v<std::remove_cvref_t<Function>>;

template <class T>
class Task;

namespace detail {

class PromiseBase {
public:
    std::suspend_always initial_suspend() const noexcept { return {}; }

    struct FinalAwaiter {
        bool await_ready() const noexcept { return false; }
        template <class Promise>
        void await_suspend(std::coroutine_handle<Promise> coroutine) const noexcept
        {
            PromiseBase& promise = coroutine.promise();
            if (promise.caller_)
                promise.task_->continueWith(promise.caller_);
            else
                promise.task_->finish(promise.error_);
        }
        void await_resume() const noexcept {}
    };
    FinalAwaiter final_suspend() const noexcept { return {}; }

    void unhandled_exception() noexcept { error_ = std::current_exception(); }

    void joinTask(TaskState& task, std::coroutine_handle<> caller)
    {
        task_ = &task;
        caller_ = caller;
    }
    TaskState& task() const { return *task_; }

protected:
    void rethrow() const
    {
        if (error_)
            std::rethrow_exception(error_);
    }

private:
    TaskState* task_ = nullptr;
    std::coroutine_handle<> caller_;
    std::exception_ptr error_;
};

template <class T>
class Promise : public PromiseBase {
public:
    Task<T> get_return_object() noexcept;
    template <std::convertible_to<T> Value>
    void return_value(Value&& value)
    {
        value_.emplace(std::forward<Value>(value));
    }
    T result()
    {
        rethrow();
        return std::move(*value_);
    }

private:
    std::optional<T> value_;
};

template <>
class Promise<void> : public PromiseBase {
public:
    Task<void> get_return_object() noexcept;
    void return_void() const noexcept {}
    void result() const { rethrow(); }
};

} // namespace detail

/// A lazy coroutine. It runs once: `co_await std::move(task)`, or directly `co_await load()`. If destroyed before that,
/// it never runs.
template <class T = void>
class [[nodiscard]] Task {
public:
    using promise_type = detail::Promise<T>;

    Task(Task&& other) noexcept : coroutine_(std::exchange(other.coroutine_, nullptr)) {}
    Task& operator=(Task&& other) noexcept
    {
        std::swap(coroutine_, other.coroutine_);
        return *this;
    }
    ~Task()
    {
        if (coroutine_)
            coroutine_.destroy();
    }

    class Awaiter {
    public:
        explicit Awaiter(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}
        bool await_ready() const noexcept { return false; }
        template <class CallerPromise>
        void await_suspend(std::coroutine_handle<CallerPromise> caller) const
        {
            TaskState& task = caller.promise().task();
            coroutine_.promise().joinTask(task, caller);
            task.continueWith(coroutine_);
        }
        T await_resume() const { return coroutine_.promise().result(); }

    private:
        std::coroutine_handle<promise_type> coroutine_;
    };
    Awaiter operator co_await() && { return Awaiter(coroutine_); }

    /// For `start`: passes ownership of the coroutine to the caller.
    std::coroutine_handle<promise_type> release() && { return std::exchange(coroutine_, nullptr); }

private:
    friend promise_type;
    explicit Task(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}

    std::coroutine_handle<promise_type> coroutine_;
};

template <class T>
Task<T> detail::Promise<T>::get_return_object() noexcept
{
    return Task<T>(std::coroutine_handle<Promise>::from_promise(*this));
}
inline Task<void> detail::Promise<void>::get_return_object() noexcept
{
    return Task<void>(std::coroutine_handle<Promise>::from_promise(*this));
}

/// A started task, to cancel it. It may be kept after the end and dropped before it. Equal handles stand for the same
/// task.
class TaskHandle {
public:
    TaskHandle() = default;
    explicit TaskHandle(std::shared_ptr<TaskState> task) : task_(std::move(task)) {}

    /// Requests cooperative cancellation, from any thread. The task ends early only if it, or what it awaits, checks
    /// `isTaskCancelled`.
    void cancel() const
    {
        if (task_)
            task_->cancel();
    }
    bool isCancelled() const { return task_ && task_->isCancelled(); }
    bool isFinished() const { return !task_ || task_->isFinished(); }

    explicit operator bool() const { return task_ != nullptr; }
    friend bool operator==(const TaskHandle&, const TaskHandle&) = default;

private:
    std::shared_ptr<TaskState> task_;
};

/// Whether the running task was cancelled; false outside tasks.
inline bool isTaskCancelled() { return TaskState::current() && TaskState::current()->isCancelled(); }

/// A function without arguments that gives a task: a lambda that is a coroutine, or one that calls a coroutine.
template <class Body>
concept TaskBody = std::same_as<std::invoke_result_t<Body&>, Task<void>>;

/// Runs the task on `executor`, soon; at the earliest when the current action has ended. It lives until it has ended,
/// whether or not the handle is kept, and inherits the caller's task-local values. An exception that leaves it ends the
/// program, except `TaskCancelled`.
template <TaskBody Body>
TaskHandle start(Executor& executor, Body body);

/// Starts the task on the current executor.
template <TaskBody Body>
TaskHandle start(Body body);

/// Ties tasks to the lifetime of the object that they use; make it that object's last member. Its destructor cancels
/// the tasks and destroys their coroutines: what they await may still run elsewhere, but they never resume. Create, use
/// and destroy it on the executor on which the tasks run.
class OwnedTasks {
public:
    OwnedTasks() = default;
    ~OwnedTasks();
    OwnedTasks(const OwnedTasks&) = delete;
    OwnedTasks& operator=(const OwnedTasks&) = delete;

    template <TaskBody Body>
    TaskHandle start(Body body);

private:
    void keep(const std::shared_ptr<TaskState>& task);

    std::vector<std::weak_ptr<TaskState>> tasks_;
};

namespace detail {

/// `body` is a parameter, and so lives as long as the task.
template <class Body>
Task<void> keeping(Body body)
{
    try {
        co_await body();
    } catch (const TaskCancelled&) {
    }
}

Executor& requireExecutor();

template <class Body>
std::shared_ptr<TaskState> startState(Executor& executor, Body body)
{
    const auto task = std::make_shared<TaskState>(executor);
    const auto outermost = keeping(std::move(body)).release();
    outermost.promise().joinTask(*task, nullptr);
    task->begin(outermost);
    return task;
}

} // namespace detail

template <TaskBody Body>
TaskHandle start(Executor& executor, Body body)
{
    return TaskHandle(detail::startState(executor, std::move(body)));
}

template <TaskBody Body>
TaskHandle start(Body body)
{
    return start(detail::requireExecutor(), std::move(body));
}

template <TaskBody Body>
TaskHandle OwnedTasks::start(Body body)
{
    const std::shared_ptr<TaskState> task = detail::startState(detail::requireExecutor(), std::move(body));
    keep(task);
    return TaskHandle(task);
}

} // namespace platform
