#pragma once

#include <concepts>
#include <cstddef>
#include <functional>
#include <memory>
#include <utility>

namespace platform::ui {

namespace detail {

/// The view whose `body()` or handler runs now.
inline std::shared_ptr<const void>& currentView()
{
    static thread_local std::shared_ptr<const void> view;
    return view;
}

class CurrentView {
public:
    explicit CurrentView(std::shared_ptr<const void> view) : outer_(std::exchange(currentView(), std::move(view))) {}
    ~CurrentView() { currentView() = std::move(outer_); }
    CurrentView(const CurrentView&) = delete;
    CurrentView& operator=(const CurrentView&) = delete;

private:
    std::shared_ptr<const void> outer_;
};

} // namespace detail

/// What a view does when something happens. One that is made in a view's `body()` (or in a handler of it) keeps that
/// view alive, so its lambda may capture `this`. It equals its own copies, and an empty one does nothing.
///
/// A plain std::function doesn't keep the view alive, so callbacks that a handler passes on must capture copies.
template <class Signature = void()>
class Handler;

template <class Result, class... Arguments>
class Handler<Result(Arguments...)> {
public:
    Handler() = default;
    Handler(std::nullptr_t) {}
    template <class Function>
    requires(!std::same_as<std::remove_cvref_t<Function>, Handler> &&
             std::is_invocable_r_v<Result, const std::decay_t<Function>&, Arguments...>) Handler(Function&& function)
        : target_(std::make_shared<Target>(std::forward<Function>(function), detail::currentView()))
    {}

    Result operator()(Arguments... arguments) const
    {
        const auto target = target_; // the call may replace the view that holds this callback
        if (!target || !target->function) {
            if constexpr (std::is_void_v<Result> || std::default_initializable<Result>)
                return Result();
            else
                throw std::bad_function_call();
        }
        detail::CurrentView scope(target->view);
        return target->function(std::forward<Arguments>(arguments)...);
    }
    explicit operator bool() const { return target_ && target_->function; }

    friend bool operator==(const Handler& a, const Handler& b) { return a.target_ == b.target_; }

private:
    struct Target {
        template <class Function>
        Target(Function&& call, std::shared_ptr<const void> owner)
            : function(std::forward<Function>(call)), view(std::move(owner))
        {}
        std::function<Result(Arguments...)> function;
        std::shared_ptr<const void> view;
    };
    std::shared_ptr<const Target> target_;
};

} // namespace platform::ui
