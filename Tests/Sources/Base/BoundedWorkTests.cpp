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
    platform::Semaphore mayEnd;
    std::atomic<int> runs = 0;
    BoundedWork<int, int> work("test", [&](int input) {
        mayEnd.wait();
        ++runs;
        return input * 10;
    });
    EXPECT_EQ(work.run(1, 0), std::nullopt);
    EXPECT_EQ(work.run(2, 0.01), std::nullopt);

    // The first run goes on and answers whoever comes meanwhile, whatever their input.
    platform::Semaphore isWaiting;
    std::thread later([&] {
        isWaiting.wait();
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        mayEnd.signal();
    });
    isWaiting.signal();
    EXPECT_EQ(work.run(3, longTime), 10);
    later.join();
    EXPECT_EQ(runs, 1);

    mayEnd.signal();
    EXPECT_EQ(work.run(5, longTime), 50);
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
