/*
 * Exercises the executors and the semaphore: order and thread identity on a serial queue, what
 * becomes of its actions when it ends, turns of the main loop, simulated time, and deadlines. The
 * tests with real threads synchronise by joining, by run() or by polling an atomic, while those of
 * the manual executor move its clock themselves. The main loop is one shared object, so its tests
 * must leave no action or driver behind.
 */
#include "Platform/Threads/Executor.h"

#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Platform/Threads/Semaphore.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Threads/Thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace platform;

namespace {

TEST(SerialQueue, RunsActionsOneAtATimeInTheirOrder)
{
    constexpr int threadCount = 4;
    constexpr int perThread = 2000;
    std::vector<std::vector<int>> seen(threadCount); // unguarded: the queue itself must keep the order
    {
        SerialQueue queue("order");
        std::vector<std::thread> threads;
        for (int thread = 0; thread < threadCount; ++thread)
            threads.emplace_back([&, thread] {
                for (int number = 0; number < perThread; ++number)
                    queue.post([&seen, thread, number] { seen[thread].push_back(number); });
            });
        for (std::thread& thread : threads)
            thread.join();
    }
    // Only the order within each posting thread is fixed; the threads may interleave. The full
    // size also shows that the queue ran all its posted actions before its destructor returned.
    for (const std::vector<int>& numbers : seen) {
        ASSERT_EQ(numbers.size(), perThread);
        EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end()));
    }
}

TEST(SerialQueue, TellsWhereItIs)
{
    SerialQueue queue("a label of more than fifteen bytes", Quality::utility);
    std::string name;
    queue.run([&] {
        name = currentThreadName();
        EXPECT_EQ(Executor::current(), &queue);
        EXPECT_EQ(currentThreadQuality(), Quality::utility);
    });
    // Linux keeps just 15 bytes of a thread's name, so the whole label has to come from somewhere
    // else.
    EXPECT_EQ(name, queue.label());
    // The test's own thread counts as the main loop's even while the loop is not running; a plain
    // thread has no executor.
    EXPECT_EQ(Executor::current(), &MainLoop::shared());
    std::thread([] { EXPECT_EQ(Executor::current(), nullptr); }).join();
}

TEST(SerialQueue, HandsBackExceptionsOfRun)
{
    SerialQueue queue("errors");
    EXPECT_THROW(queue.run([] { throw std::runtime_error("x"); }), std::runtime_error);
}

TEST(SerialQueue, DropsDelayedActionsAtItsEndWithAllTheyHold)
{
    const auto held = std::make_shared<int>();
    std::atomic<bool> hasRun = false;
    Executor::Poster poster;
    {
        SerialQueue queue("delays");
        queue.postAfter(1000, [held, &hasRun] { hasRun = true; });
        queue.postAfter(0.01, [&hasRun] { hasRun = true; });
        // Waits for the short delay, which proves that delayed actions do run here. The flag is
        // then reset to watch the long one.
        while (!hasRun)
            std::this_thread::yield();
        hasRun = false;
        poster = queue.poster();
    }
    // A count of one means that the dropped action and its copy of the pointer were destroyed.
    EXPECT_EQ(held.use_count(), 1);
    // A poster may outlive its queue and then reports by false that it took nothing.
    EXPECT_FALSE(poster([&] { hasRun = true; }));
    EXPECT_FALSE(hasRun);
}

TEST(MainLoop, RunsWhatOtherThreadsPost)
{
    MainLoop& loop = MainLoop::shared();
    std::thread other([&] {
        EXPECT_FALSE(loop.isCurrent());
        loop.post([&] {
            EXPECT_TRUE(loop.isCurrent());
            loop.postAfter(0.01, [&] { loop.quit(); });
        });
    });
    loop.run();
    other.join();
}

TEST(MainLoop, AsksItsDriverForTurns)
{
    MainLoop& loop = MainLoop::shared();
    std::vector<double> asked;
    loop.setDriver([&](double seconds) { asked.push_back(seconds); });
    // Forgets whatever setting the driver asked for, so that only the post below is counted.
    asked.clear();
    int runs = 0;
    loop.post([&] {
        ++runs;
        loop.post([&] { ++runs; });
    });
    EXPECT_EQ(asked, std::vector<double>{0});
    loop.runPending();
    EXPECT_EQ(runs, 1) << "the toolkit's events come in between";
    loop.runPending();
    EXPECT_EQ(runs, 2);
    asked.clear();
    loop.postAfter(0.5, [&] { ++runs; });
    EXPECT_EQ(asked, std::vector<double>{0.5});
    loop.setDriver(nullptr);
    // The delayed action refers to locals of this test, so it has to run before they go.
    while (runs < 3)
        loop.runPending();
}

TEST(ManualExecutor, RunsActionsAtTheirOwnTimes)
{
    ManualExecutor executor({100});
    const Clock clock = executor.clock();
    std::vector<double> times;
    const Action note = [&] { times.push_back(clock().seconds); };
    executor.postAfter(20, note);
    executor.postAfter(10, [&] {
        note();
        executor.postAfter(5, note);
    });
    executor.postAfter(-1, note);
    EXPECT_TRUE(times.empty());
    executor.advance(19);
    executor.advance(1);
    // From 100 on, the delay of -1 runs at once at 100, the one of 10 at 110, its follower 5 later
    // at 115, and the one of 20 at 120. Each action sees its own due time, though the first
    // advance goes straight to 119.
    EXPECT_EQ(times, (std::vector<double>{100, 110, 115, 120}));
    EXPECT_EQ(executor.now(), Time{120});
}

TEST(Semaphore, WaitsUntilItsDeadline)
{
    Semaphore semaphore(1);
    semaphore.wait();
    EXPECT_FALSE(semaphore.wait(Deadline::after(0.01)));
    std::thread other([&] { semaphore.signal(); });
    // 1e12 seconds are more nanoseconds than 64 bits can hold, so this also checks that a huge
    // deadline does not wrap into the past.
    EXPECT_TRUE(semaphore.wait(Deadline::after(1e12)));
    other.join();
    EXPECT_EQ(Deadline::after(-1).remaining(), 0);
    EXPECT_TRUE(Deadline::after(-1).hasPassed());
}

} // namespace
