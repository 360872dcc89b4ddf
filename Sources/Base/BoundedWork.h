#pragma once

#include "Platform/Threads/Thread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <system_error>
#include <utility>

namespace corvane {

/// Single-flight execution of work that may hang: one thread runs it at a time, and each caller has its own time-out. A
/// run that overruns continues, and its result goes to all callers that wait for it or arrive meanwhile.
template <class Input, class Output>
class BoundedWork {
public:
    using Work = std::function<Output(const Input&)>;

    BoundedWork(std::string threadName, Work work)
        : threadName_(std::move(threadName)), work_(std::move(work)), state_(std::make_shared<State>())
    {}

    /// Joins the current run, or starts one with this input. Returns nothing if the run throws or takes longer than
    /// `timeLimit` seconds.
    std::optional<Output> run(const Input& input, double timeLimit)
    {
        const auto deadline = std::chrono::steady_clock::now() +
                              std::chrono::duration_cast<std::chrono::steady_clock::duration>(
                                  std::chrono::duration<double>(std::clamp(timeLimit, 0.0, longestWait)));
        std::unique_lock guard(state_->lock);
        while (state_->finished == state_->started && !begin(input)) {
            constexpr std::chrono::milliseconds pause(50);
            if (std::chrono::steady_clock::now() >= deadline)
                return std::nullopt;
            state_->ended.wait_for(guard, pause);
        }
        const std::int64_t wanted = state_->started;
        state_->ended.wait_until(guard, deadline, [&] { return state_->finished >= wanted; });
        return state_->finished >= wanted ? state_->output : std::nullopt;
    }

private:
    static constexpr double longestWait = 1e8;

    struct State {
        std::mutex lock;
        std::condition_variable ended;
        std::int64_t started = 0;
        std::int64_t finished = 0;    // equals the started runs while idle, else one less
        std::optional<Output> output; // of the last run that finished
    };

    /// False if no thread can be started now. The caller holds the lock, so that the thread can't end before it is
    /// counted.
    bool begin(const Input& input)
    {
        const auto job = [work = work_, input, number = state_->started + 1, owner = std::weak_ptr(state_)] {
            std::optional<Output> output;
            try {
                output = work(input);
            } catch (...) {
                // The exception can't be reported from this thread: the waiting callers get no result.
            }
            if (const std::shared_ptr<State> state = owner.lock()) {
                const std::lock_guard guard(state->lock);
                state->output = std::move(output);
                state->finished = number;
                state->ended.notify_all();
            }
        };
        try {
            platform::startThread(threadName_, platform::Quality::userInitiated, job).detach();
        } catch (const std::system_error&) {
            return false;
        }
        ++state_->started;
        return true;
    }

    const std::string threadName_;
    const Work work_;
    const std::shared_ptr<State> state_;
};

} // namespace corvane
