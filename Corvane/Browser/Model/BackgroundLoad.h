#pragma once

#include "Platform/Threads/Task.h"
#include "Sources/Base/BlockingWork.h"

#include <exception>
#include <optional>
#include <string>
#include <type_traits>

namespace corvane {

/// Why a request to the browse source failed.
struct LoadFailure {
    std::exception_ptr error; // a std::exception

    std::string message() const;
    /// The change index can't be opened, for whatever reason.
    bool isIndexUnopened() const;
    /// The message, unless the reason is only that no index has been built yet.
    std::optional<std::string> messageUnlessIndexMissing() const;
};

/// The answer to a request: its value or, without one, its failure.
template <class Value>
struct LoadAnswer {
    std::optional<Value> value;
    LoadFailure failure;

    /// Runs `work` on this thread.
    template <class Work>
    static LoadAnswer of(const Work& work)
    {
        try {
            return {work(), {}};
        } catch (const std::exception&) {
            return {std::nullopt, {std::current_exception()}};
        }
    }
};

/// Runs `work` on a named thread and hands its `LoadAnswer` to `apply`, back on this executor. A cancelled task drops
/// the answer. `work` must own everything that it uses: it may outlive whoever asked.
template <class Work, class Apply>
platform::Task<> loadInBackground(const char* name, Work work, Apply apply)
{
    LoadAnswer<std::invoke_result_t<Work&>> answer;
    try {
        answer.value.emplace(co_await BlockingWork::run(name, platform::Quality::userInitiated, work));
    } catch (const std::exception&) {
        answer.failure = {std::current_exception()};
    }
    if (!platform::isTaskCancelled())
        apply(std::move(answer));
}

template <class Work, class Apply>
platform::TaskHandle startLoad(platform::OwnedTasks& tasks, const char* name, Work work, Apply apply)
{
    return tasks.start([=] { return loadInBackground(name, work, apply); });
}

} // namespace corvane
