#pragma once

#include "Platform/Threads/Callback.h"
#include "Platform/Threads/Task.h"
#include "Platform/Threads/Thread.h"
#include "Sources/Base/CancelFlag.h"

#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

/// Runs blocking work (store reads, folder walks, tools), each job on a new thread, while the calling coroutine is
/// suspended.
namespace corvane::BlockingWork {

using platform::Quality;

/// Runs `body` once and gives its value, or throws its exception, on the executor of the task that awaits it:
///     const auto read = [store = store_] { return store->read(); };
///     const Listing listing = co_await BlockingWork::run("Browser: listing", Quality::userInitiated, read);
/// A lambda that captures objects gets a name first: see Task.h. Cancellation is cooperative: it makes `isCancelled`
/// true inside `body`, whose result is still delivered.
template <class Body>
auto run(std::string name, Quality quality, Body&& body);

/// Runs `body` on a new, detached thread, as soon as one can be started.
void startThread(std::string name, Quality quality, platform::Action body);

/// Inside `run`: whether the job's task, or the task that awaits it, was cancelled. False anywhere else.
bool isCancelled();

/// Throws `platform::TaskCancelled` if `isCancelled`.
void checkCancellation();

namespace detail {

/// Installs the cancellation flag for this thread until the end of the scope.
class Scope {
public:
    explicit Scope(const CancelFlag& flag);
    ~Scope();
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;
};

template <class Result, class Body>
void answer(const platform::Callback<Result>& done, std::optional<Body>& body)
{
    try {
        if constexpr (std::is_void_v<Result>) {
            (*body)();
            body.reset(); // before the answer, so that nothing the work held outlives it
            done();
        } else {
            Result result = (*body)();
            body.reset();
            done(std::move(result));
        }
    } catch (...) {
        body.reset();
        done.fail(std::current_exception());
    }
}

template <class Result, class Body>
platform::Task<Result> runOnThread(std::string name, Quality quality, Body body)
{
    const CancelFlag flag;
    const platform::CancelHandler handler([flag] { flag.cancel(); });
    const auto work = std::make_shared<std::optional<Body>>(std::move(body));
    const auto begin = [&](const platform::Callback<Result>& done) {
        BlockingWork::startThread(std::move(name), quality, [flag, work, done] {
            const Scope scope(flag);
            answer(done, *work);
        });
    };
    co_return co_await platform::callback<Result>(begin);
}

} // namespace detail

template <class Body>
auto run(std::string name, Quality quality, Body&& body)
{
    static_assert(platform::isSafeInAwait<Body>, "name the lambda first: see Task.h");
    using Function = std::remove_cvref_t<Body>;
    return detail::runOnThread<std::invoke_result_t<Function&>, Function>(
        std::move(name), quality, std::forward<Body>(body));
}

} // namespace corvane::BlockingWork
