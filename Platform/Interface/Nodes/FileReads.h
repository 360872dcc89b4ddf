#pragma once

#include "Platform/Threads/Callback.h"

#include <atomic>
#include <functional>
#include <memory>

namespace platform::ui {

/// Whether nobody waits for the answer any more.
using IsCancelled = std::function<bool()>;

namespace detail {

/// Thread-safe.
void addFileRead(Action read);

} // namespace detail

/// Runs `read`, which looks into one of the user's files, on one of a few threads, and gives its value. One that is
/// cancelled before its turn is left out; the value is then an empty one. `read` must not throw.
template <class Value>
Task<Value> readInTurn(std::function<Value(const IsCancelled&)> read)
{
    const auto flag = std::make_shared<std::atomic<bool>>(false);
    const CancelHandler handler([flag] { *flag = true; });
    const auto begin = [&](const Callback<Value>& done) {
        detail::addFileRead([flag, read, done] { done(*flag ? Value() : read([flag] { return flag->load(); })); });
    };
    co_return co_await callback<Value>(begin);
}

} // namespace platform::ui
