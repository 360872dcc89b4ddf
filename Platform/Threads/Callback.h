#pragma once

#include "Platform/Threads/Task.h"

#include <atomic>
#include <exception>
#include <memory>
#include <type_traits>
#include <utility>
#include <variant>

namespace platform {

namespace detail {

template <class T>
struct Answer {
    using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;
    std::variant<std::exception_ptr, Value> outcome; // no exception yet: not answered

    T take()
    {
        if (outcome.index() == 0)
            std::rethrow_exception(std::get<0>(outcome));
        if constexpr (!std::is_void_v<T>)
            return std::move(std::get<1>(outcome));
    }
};

} // namespace detail

/// Resumes a suspended task with a value, from any thread. Only the first call counts. If all copies are destroyed
/// without a call, the task's coroutines are destroyed without resuming.
template <class T = void>
class Callback {
public:
    using Value = typename detail::Answer<T>::Value;

    void operator()(Value value = {}) const
    {
        settle([&](auto& outcome) { outcome.template emplace<1>(std::move(value)); });
    }
    /// `co_await` throws the exception.
    void fail(std::exception_ptr error) const
    {
        settle([&](auto& outcome) { outcome.template emplace<0>(std::move(error)); });
    }

    /// A weak reference, for handlers stored in the waiting task itself, where a copy would be a reference cycle.
    class Weak;
    Weak weak() const { return Weak(state_); }

    /// For `callback` alone.
    Callback(TaskState::Turn turn, std::shared_ptr<detail::Answer<T>> answer)
        : state_(std::make_shared<State>(std::move(turn), std::move(answer)))
    {}

private:
    struct State {
        State(TaskState::Turn turn_, std::shared_ptr<detail::Answer<T>> answer_)
            : turn(std::move(turn_)), answer(std::move(answer_))
        {}
        std::atomic_flag isSettled;
        TaskState::Turn turn;
        std::shared_ptr<detail::Answer<T>> answer;
    };

    explicit Callback(std::shared_ptr<State> state) : state_(std::move(state)) {}

    template <class Settle>
    void settle(const Settle& settle) const
    {
        if (state_->isSettled.test_and_set())
            return;
        settle(state_->answer->outcome);
        state_->turn.use();
    }

    std::shared_ptr<State> state_;
};

template <class T>
class Callback<T>::Weak {
public:
    void operator()(Value value = {}) const
    {
        if (std::shared_ptr<State> state = state_.lock())
            Callback<T>(std::move(state))(std::move(value));
    }

private:
    friend class Callback;
    explicit Weak(std::weak_ptr<State> state) : state_(std::move(state)) {}
    std::weak_ptr<State> state_;
};

namespace detail {

template <class T, class Begin>
class CallbackAwaiter {
public:
    explicit CallbackAwaiter(Begin begin) : begin_(std::move(begin)) {}
    bool await_ready() const noexcept { return false; }
    template <class Promise>
    void await_suspend(std::coroutine_handle<Promise> coroutine)
    {
        TaskState& task = coroutine.promise().task();
        if (task.isAbandoned())
            return;
        const Callback<T> callback(task.waitAt(coroutine), answer_);
        try {
            begin_(callback);
        } catch (...) { // reported by co_await
            callback.fail(std::current_exception());
        }
    }
    T await_resume() { return answer_->take(); }

private:
    Begin begin_;
    std::shared_ptr<Answer<T>> answer_ = std::make_shared<Answer<T>>();
};

} // namespace detail

/// Adapts a callback-based call to `co_await`:
///     const int button = co_await callback<int>([&](Callback<int> done) { dialog.show(done); });
/// `begin` runs at once; what it throws, `co_await` throws.
template <class T = void, std::invocable<Callback<T>> Begin>
auto callback(Begin&& begin)
{
    static_assert(isSafeInAwait<Begin>, "name the lambda first: see Task.h");
    return detail::CallbackAwaiter<T, std::remove_cvref_t<Begin>>(std::forward<Begin>(begin));
}

/// Waits on the clock of the current executor. False as soon as the task is cancelled.
Task<bool> sleepFor(double seconds);

} // namespace platform
