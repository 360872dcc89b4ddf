/*
 * Checks that BlockingWork runs a blocking function on a thread of its own name and quality, off
 * the main loop, and hands its result or error back to the coroutine that awaits it. A
 * cancellation doesn't interrupt the function; it merely sets a flag that the function can ask
 * for. The scheduler's tests cover how late a call may run and, on a manually advanced clock, in
 * which order.
 */
#include "Sources/Base/BlockingWork.h"

#include "Platform/Threads/MainLoop.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Platform/Threads/RunToEnd.h"
#include "Platform/Threads/Semaphore.h"
#include "Sources/Base/SamplingScheduler.h"
#include "Tests/Support/NoThreads.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

using namespace corvane;
using platform::Quality;
using platform::Task;

namespace {

TEST(BlockingWork, AnswersOnTheCallersExecutor)
{
    const auto held = std::make_shared<std::string>("answer");
    platform::runToEnd([&]() -> Task<> {
        const auto work = [held] {
            EXPECT_EQ(platform::currentThreadName(), "Browser: At a Glance");
            EXPECT_EQ(platform::currentThreadQuality(), Quality::userInitiated);
            EXPECT_FALSE(platform::MainLoop::shared().isCurrent());
            EXPECT_FALSE(BlockingWork::isCancelled());
            // A result that can be moved but not copied, so the way back to the caller must do
            // without copies.
            return std::make_unique<std::string>(*held);
        };
        const auto answer = co_await BlockingWork::run("Browser: At a Glance", Quality::userInitiated, work);
        EXPECT_EQ(*answer, "answer");
        EXPECT_TRUE(platform::MainLoop::shared().isCurrent());
        // The two owners are held itself and the capture in work. A third would mean that the
        // thread still kept its copy of the function after the answer had arrived.
        EXPECT_EQ(held.use_count(), 2) << "only the test and its own lambda still hold it";
    });
    EXPECT_EQ(held.use_count(), 1);
}

TEST(BlockingWork, PassesErrorsOn)
{
    const auto work = []() -> int { throw std::runtime_error("unreadable"); };
    EXPECT_THROW(
        platform::runToEnd([&] { return BlockingWork::run("errors", Quality::utility, work); }), std::runtime_error);
}

TEST(BlockingWork, TellsOnlyItsOwnWorkOfACancellation)
{
    // The semaphores also keep seen in order across the threads: a push comes before the signal
    // that lets the next one happen, so the vector needs no lock.
    platform::Semaphore begun, cancelled;
    std::vector<bool> seen;
    platform::runToEnd([&]() -> Task<> {
        const platform::TaskHandle early = platform::start([&]() -> Task<> {
            co_await BlockingWork::run("cancelled before", Quality::utility, [&] {
                seen.push_back(BlockingWork::isCancelled());
                EXPECT_THROW(BlockingWork::checkCancellation(), platform::TaskCancelled);
            });
        });
        // Work whose task was cancelled this early still runs, and finds itself cancelled from the
        // start.
        early.cancel();
        while (!early.isFinished())
            co_await platform::sleepFor(0.001);

        std::string result;
        const platform::TaskHandle handle = platform::start([&]() -> Task<> {
            result = co_await BlockingWork::run("cancelled meanwhile", Quality::utility, [&] {
                seen.push_back(BlockingWork::isCancelled());
                begun.signal();
                cancelled.wait();
                seen.push_back(BlockingWork::isCancelled());
                return std::string("a part");
            });
        });
        // Runs while the other work is waiting, and cancels that one's task. Its own flag must
        // stay false, so the flag can't be one shared by all work.
        const auto other = [&] {
            begun.wait();
            handle.cancel();
            seen.push_back(BlockingWork::isCancelled());
            cancelled.signal();
        };
        co_await BlockingWork::run("other", Quality::utility, other);
        while (!handle.isFinished())
            co_await platform::sleepFor(0.001);
        // The work went on to its end after the cancellation, and its result still arrived.
        EXPECT_EQ(result, "a part");
    });
    // In order: the work cancelled early, the second before its cancellation, the other one, and
    // the second again afterwards.
    EXPECT_EQ(seen, (std::vector<bool>{true, false, false, true}));
    EXPECT_FALSE(BlockingWork::isCancelled());
}

TEST(BlockingWork, WaitsWhileThereIsNoThread)
{
    std::optional<NoThreads> shortage(std::in_place);
    // The main loop ends the shortage after 0.1 s, so it has to keep running while the work waits
    // for a thread.
    platform::MainLoop::shared().postAfter(0.1, [&] { shortage.reset(); });
    const auto work = [] { return 7; };
    const int answer = platform::runToEnd([&] { return BlockingWork::run("shortage", Quality::utility, work); });
    EXPECT_EQ(answer, 7);
    // Empty by now, which shows that the answer came after the shortage had ended.
    EXPECT_FALSE(shortage);
}

TEST(DispatchSamplingScheduler, MayBeLateByATenthOfTheDelay)
{
    // The leeway is a tenth of the delay in milliseconds, rounded and kept between 0 and 5000:
    // 0.004 s gives 0.4 and so 0, 0.005 s gives 0.5 and so 1, and 600 s is cut from 60,000 to
    // 5000.
    const std::pair<double, std::int64_t> cases[] = {
        {-1, 0}, {0, 0}, {0.004, 0}, {0.005, 1}, {0.5, 50}, {1, 100}, {10, 1000}, {50, 5000}, {600, 5000}};
    for (const auto& [after, leeway] : cases)
        EXPECT_EQ(DispatchSamplingScheduler::leeway(after), leeway) << after;
}

TEST(DispatchSamplingScheduler, RunsWorkOnceWhenItIsDue)
{
    platform::ManualExecutor queue;
    DispatchSamplingScheduler scheduler(queue);
    std::string log;
    scheduler.schedule(10, [&] { log += 'b'; });
    scheduler.schedule(10, [&] { log += 'c'; });
    // A negative delay counts as due at once, so this runs first though scheduled last. The two
    // due at the same moment keep the order in which they were scheduled.
    scheduler.schedule(-5, [&] { log += 'a'; });
    queue.advance(9);
    EXPECT_EQ(log, "a");
    // Far beyond the due time, so work that repeated itself would show up in the log a second
    // time.
    queue.advance(100);
    EXPECT_EQ(log, "abc");
}

} // namespace
