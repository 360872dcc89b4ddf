#include "Sources/Base/BoundedWork.h"

#include "Platform/Threads/Semaphore.h"

#include <gtest/gtest.h>
#include <stdexcept>
#include <thread>

using namespace corvane;

namespace {

constexpr double longTime = 60;

TEST(BoundedWork, AnswersWhoWaitsLongEnough)
{
    // Nothing tells when a caller has begun to wait. On a busy machine it may come after the first run has ended, and
    // starts a run of its own; the scene is then played again with a longer run.
    for (int milliseconds = 100;; milliseconds *= 2) {
        platform::Semaphore mayEnd;
        std::atomic<int> runs = 0;
        BoundedWork<int, int> work("test", [&](int input) {
            if (input == 1) {
                mayEnd.wait();
                std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
            }
            ++runs;
            return input * 10;
        });
        EXPECT_EQ(work.run(1, 0), std::nullopt);
        EXPECT_EQ(work.run(2, 0.01), std::nullopt);

        // The first run goes on and answers whoever comes meanwhile, whatever their input.
        mayEnd.signal();
        const std::optional<int> answer = work.run(3, longTime);
        if (answer == 30 && milliseconds < 10'000)
            continue;
        EXPECT_EQ(answer, 10);
        EXPECT_EQ(runs, 1);
        EXPECT_EQ(work.run(5, longTime), 50);
        return;
    }
}

TEST(BoundedWork, SurvivesItsFailure)
{
    BoundedWork<int, int> work("test", [](int input) {
        if (input == 0)
            throw std::runtime_error("no");
        return input;
    });
    EXPECT_EQ(work.run(0, longTime), std::nullopt);
    EXPECT_EQ(work.run(1, longTime), 1);
}

TEST(BoundedWork, MayOutliveItsOwner)
{
    const auto mayEnd = std::make_shared<platform::Semaphore>();
    const auto ended = std::make_shared<platform::Semaphore>();
    {
        BoundedWork<int, int> work("test", [=](int input) {
            mayEnd->wait();
            ended->signal();
            return input;
        });
        work.run(0, 0);
    }
    mayEnd->signal();
    ended->wait();
}

} // namespace
