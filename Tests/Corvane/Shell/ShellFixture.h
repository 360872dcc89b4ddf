#pragma once

#include "Platform/Foundation/Log.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Sources/Base/Locked.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

/// For the objects of the main thread: their timers run on a clock that the test moves, and their log is kept.
class ShellFixture : public testing::Test {
protected:
    ShellFixture()
        : outerSink_(platform::Log::replaceSink([this](const platform::Log::Line& line) {
              lines_.with([&](auto& lines) { lines.push_back(line.text(true)); });
          }))
    {}
    ~ShellFixture() override { platform::Log::replaceSink(outerSink_); }

    /// Takes the answers of other threads until `isDone`; the clock stands still. False after a minute.
    [[nodiscard]] bool waitUntil(const std::function<bool()>& isDone)
    {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
        for (executor.runPending(); !isDone(); executor.runPending()) {
            if (std::chrono::steady_clock::now() > deadline)
                return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return true;
    }

    /// How many lines of the log begin with `start`.
    std::ptrdiff_t logged(const std::string& start) const
    {
        return std::ranges::count_if(lines_.value(), [&](const std::string& line) { return line.starts_with(start); });
    }

    platform::ManualExecutor executor{platform::Time::now()};

private:
    platform::Executor::Running running_{executor};
    corvane::Locked<std::vector<std::string>> lines_;
    platform::Log::Sink outerSink_;
};
