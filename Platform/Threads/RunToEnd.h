#pragma once

#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/Task.h"

#include <exception>
#include <optional>
#include <type_traits>
#include <utility>

namespace platform {

namespace detail {

template <class T>
T taskResult(const Task<T>&);

template <class Body>
Task<> runThenQuit(Body& body, std::exception_ptr& error)
{
    try {
        co_await body();
    } catch (...) {
        error = std::current_exception();
    }
    MainLoop::shared().quit();
}

} // namespace detail

/// Runs the main loop until the task has ended, and gives its answer: for tests, and for programs that want one answer.
///     const int count = runToEnd([&] { return counter.count(); });
template <class Body>
auto runToEnd(Body body)
{
    using Result = decltype(detail::taskResult(body()));
    std::exception_ptr error;
    if constexpr (std::is_void_v<Result>) {
        start(MainLoop::shared(), [&] { return detail::runThenQuit(body, error); });
        MainLoop::shared().run();
        if (error)
            std::rethrow_exception(error);
    } else {
        std::optional<Result> result;
        runToEnd([&]() -> Task<> { result.emplace(co_await body()); });
        return std::move(*result);
    }
}

} // namespace platform
