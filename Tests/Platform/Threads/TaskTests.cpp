/*
 * Checks how coroutine tasks run, resume, sleep, get cancelled and are freed. Most tests put a
 * counting object into a coroutine's captures, parameters or locals and expect the count to be
 * back at zero once the task has ended or been dropped. A callback kept outside the task stands
 * for an answer that comes late or never. Manual executors make the order of steps exact, while
 * serial queues and real threads cover the races.
 */
#include "Platform/Threads/Callback.h"
#include "Platform/Threads/ManualExecutor.h"
#include "Platform/Threads/RunToEnd.h"
#include "Platform/Threads/SerialQueue.h"
#include "Platform/Threads/Task.h"
#include "Platform/Threads/TaskLocal.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace platform;

namespace {

/// Counts how many of its copies are alive: what a task leaves behind, or destroys twice, shows here.
class Counted {
public:
    explicit Counted(int& alive) : alive_(&alive) { ++*alive_; }
    Counted(const Counted& other) : alive_(other.alive_) { ++*alive_; }
    ~Counted() { --*alive_; }
    // Needs memory of its own on the heap, so destroying a copy twice would also free that memory
    // twice.
    std::string text = "a text that is too long for the small string's own buffer";

private:
    int* alive_;
};

// Gives number + 1. The text is read after the suspension, so the parameter must have survived in
// the coroutine's frame.
Task<int> answerOf(Counted counted, int number)
{
    co_await callback([](const Callback<>& done) { done(); });
    co_return number + static_cast<int>(counted.text.size() > 10);
}

Task<int> sum(int count, int& alive)
{
    int total = 0;
    for (int number = 0; number < count; ++number) {
        const int answer = co_await answerOf(Counted(alive), number);
        total += answer;
    }
    co_return total;
}

Task<int> immediate(int number) { co_return number; }

TEST(Task, RunsNestedCoroutinesAndFreesAllTheyHeld)
{
    int alive = 0;
    // The numbers 0 to 9 add up to 45, and each of the ten answers adds one more: 55.
    EXPECT_EQ(runToEnd([&] { return sum(10, alive); }), 55);
    EXPECT_EQ(alive, 0);
}

TEST(Task, KeepsTheStackFlat)
{
    // If each finished await left a stack frame behind, 200,000 rounds would overflow the stack.
    const int total = runToEnd([]() -> Task<int> {
        int sum = 0;
        for (int round = 0; round < 200'000; ++round)
            sum += co_await immediate(1);
        co_return sum;
    });
    EXPECT_EQ(total, 200'000);
}

TEST(Task, HandsExceptionsToWhoeverAwaits)
{
    const auto fails = []() -> Task<int> {
        // The throw happens while the wait is being set up, before any answer; it has to come out
        // of this co_await and then out of runToEnd().
        co_await callback([](const Callback<>&) { throw std::runtime_error("no answer"); });
        co_return 1;
    };
    try {
        runToEnd([&] { return fails(); });
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_STREQ(error.what(), "no answer");
    }
}

TEST(Task, ComesBackToItsExecutor)
{
    SerialQueue queue("tasks");
    std::thread answering;
    std::atomic<bool> cameBack = false;
    queue.run([&] {
        // No executor is named, so the task belongs to the queue this runs on. The answer comes
        // from another thread, yet the body must go on on the queue.
        start([&]() -> Task<> {
            co_await callback([&](Callback<> done) { answering = std::thread([done] { done(); }); });
            cameBack = Executor::current() == &queue;
        });
    });
    while (!cameBack)
        std::this_thread::yield();
    // The thread was assigned on the queue before the body could resume there and set the flag, so
    // it can be read here without a lock.
    answering.join();
}

TEST(Task, SleepsUntilItIsDueOrCancelled)
{
    ManualExecutor executor;
    std::vector<std::string> log;
    const auto sleeper = [&](std::string name, double seconds) {
        return start(executor, [&log, name, seconds]() -> Task<> {
            const bool hasSlept = co_await sleepFor(seconds);
            log.push_back(name + (hasSlept ? " slept" : " was woken"));
        });
    };
    const TaskHandle first = sleeper("first", 5);
    const TaskHandle second = sleeper("second", 1e7);
    const TaskHandle third = sleeper("third", 1e7);
    // A cancelled task still begins; its sleep then returns false at once, which is why "third" is
    // the first in the log.
    third.cancel(); // before it began
    executor.advance(4.9);
    EXPECT_EQ(log, std::vector<std::string>{"third was woken"});
    // 4.9 and 0.2 make 5.1 seconds, just past the first sleeper's 5.
    executor.advance(0.2);
    second.cancel();
    // cancel() does not run the task itself: the sleeper wakes on its executor at the next
    // runPending().
    EXPECT_FALSE(second.isFinished());
    executor.runPending();
    EXPECT_EQ(log, (std::vector<std::string>{"third was woken", "first slept", "second was woken"}));
    EXPECT_TRUE(first.isFinished() && second.isFinished() && !first.isCancelled() && second.isCancelled());
    EXPECT_FALSE(first == second);
}

TEST(Task, EndsWhereItStandsWhenItsOwnerGoes)
{
    ManualExecutor executor;
    int alive = 0;
    bool goesOn = false;
    std::optional<Callback<int>> late;
    struct Owner {
        OwnedTasks tasks;
    };
    auto owner = std::make_unique<Owner>();
    executor.post([&] {
        owner->tasks.start([&, counted = Counted(alive)]() -> Task<> {
            const Counted local(alive);
            co_await callback<int>([&](const Callback<int>& done) { late = done; });
            goesOn = true;
        });
    });
    executor.runPending();
    // One count is the lambda's capture, the other the local in the suspended body.
    EXPECT_EQ(alive, 2);
    owner.reset();
    EXPECT_EQ(alive, 0);
    (*late)(1);
    // The callback has outlived its task, so the answer must find nothing to resume.
    executor.runPending();
    EXPECT_FALSE(goesOn);
}

TEST(Task, MayEndItsOwnOwner)
{
    ManualExecutor executor;
    int alive = 0;
    bool goesOn = false;
    auto owner = std::make_unique<OwnedTasks>();
    executor.post([&] {
        owner->start([&, counted = Counted(alive)]() -> Task<> {
            // The body is still running when its owner goes, so its frame must last until the next
            // co_await. There it ends, although that wait is answered at once.
            owner.reset();
            co_await callback([](const Callback<>& done) { done(); });
            goesOn = true;
        });
    });
    executor.runPending();
    EXPECT_FALSE(goesOn);
    EXPECT_EQ(alive, 0);
}

TEST(Task, IsFreedWhereverItIsDropped)
{
    int alive = 0;
    const auto waiting = [&alive](std::optional<Callback<>>& kept) {
        return [&kept, counted = Counted(alive)]() -> Task<> {
            const Counted local(counted);
            co_await callback([&](const Callback<>& done) { kept = done; });
        };
    };
    {
        Task<int> neverStarted = answerOf(Counted(alive), 1);
        // A task that was never started already holds its parameter, and dropping it has to
        // release that.
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0) << "never started";

    std::optional<Callback<>> kept;
    {
        ManualExecutor executor;
        start(executor, waiting(kept));
    }
    EXPECT_EQ(alive, 0) << "the executor went before the task began";
    {
        ManualExecutor executor;
        const TaskHandle handle = start(executor, waiting(kept));
        executor.runPending();
        EXPECT_EQ(alive, 2);
        // This was the last copy of the callback, so nothing can resume the task any more. It is
        // freed and counts as finished after the executor's next turn.
        kept.reset();
        executor.runPending();
        EXPECT_EQ(alive, 0) << "nobody can answer any more";
        EXPECT_TRUE(handle.isFinished());
    }
    {
        ManualExecutor executor;
        // Here the callback outlives the executor, and calling it afterwards must leave nothing
        // alive.
        start(executor, waiting(kept));
        executor.runPending();
    }
    (*kept)();
    EXPECT_EQ(alive, 0) << "answered after the executor went";
    {
        SerialQueue queue("sleeper");
        queue.run([&] { start([counted = Counted(alive)]() -> Task<> { co_await sleepFor(1000); }); });
        // The empty run waits its turn behind the task's beginning, so the task is asleep when the
        // queue ends.
        queue.run([] {});
    }
    EXPECT_EQ(alive, 0) << "asleep on a queue that went";
}

TEST(Task, CallsCancelHandlersOnceAndOnlyInTheirScope)
{
    ManualExecutor executor;
    int calls = 0;
    std::optional<Callback<>> proceed;
    const TaskHandle handle = start(executor, [&]() -> Task<> {
        {
            // Leaves its scope before the cancellation; a call after that would show as 100.
            const CancelHandler early([&] { calls += 100; });
        }
        const CancelHandler handler([&] { ++calls; });
        co_await callback([&](const Callback<>& done) { proceed = done; });
        EXPECT_TRUE(isTaskCancelled());
        // Made after the cancellation, so it is called at once: 1 from the handler above and 10
        // from here give 11. The second cancel() added nothing.
        const CancelHandler late([&] { calls += 10; });
        throw TaskCancelled();
    });
    executor.runPending();
    handle.cancel();
    handle.cancel();
    EXPECT_EQ(calls, 1);
    (*proceed)();
    executor.runPending();
    EXPECT_EQ(calls, 11);
    EXPECT_TRUE(handle.isFinished());
    EXPECT_FALSE(isTaskCancelled());
}

TEST(Task, InheritsLocalValues)
{
    static const TaskLocal<std::string> language;
    const auto current = [] { return language.get() ? *language.get() : "none"; };
    ManualExecutor executor;
    std::vector<std::string> seen;
    {
        const TaskLocal<std::string>::Binding german(language, "de");
        start(executor, [&]() -> Task<> {
            seen.push_back(current());
            const TaskLocal<std::string>::Binding spanish(language, "es");
            start([&]() -> Task<> {
                seen.push_back("child " + current());
                co_return;
            });
            co_await sleepFor(1);
            seen.push_back(current());
        });
        EXPECT_EQ(current(), "de");
    }
    EXPECT_EQ(current(), "none");
    executor.advance(2);
    // The task begins after the outer binding has ended, yet sees "de", because it took the values
    // over when it was started. The child does the same with "es" and runs while its parent
    // sleeps.
    EXPECT_EQ(seen, (std::vector<std::string>{"de", "child es", "es"}));
}

TEST(Task, IsFreedOnceWhenItsQueueGoesAsTheAnswerComes)
{
    std::atomic<int> alive = 0;
    for (int round = 0; round < 300; ++round) {
        std::thread answering;
        {
            SerialQueue queue("going");
            start(queue, [&alive, &answering]() -> Task<> {
                ++alive;
                // The deleter works as a guard: it counts down when the frame is destroyed. A
                // leaked frame would leave the total above zero, one freed twice would push it
                // below.
                const std::shared_ptr<void> local(&alive, [&alive](void*) { --alive; });
                co_await callback([&](Callback<> done) { answering = std::thread([done] { done(); }); });
                co_await callback([](const Callback<>& done) { done(); });
            });
        }
        // join() throws without a thread, so this relies on the queue running the task up to its
        // first wait before it ends. The answer then races with the queue's end, a little
        // differently in each round.
        answering.join();
    }
    EXPECT_EQ(alive, 0);
}

TEST(Task, CanBeCancelledFromAnyThreadAtAnyMoment)
{
    SerialQueue queue("race");
    std::atomic<int> ended = 0;
    constexpr int count = 500;
    std::vector<TaskHandle> handles;
    for (int number = 0; number < count; ++number) {
        handles.push_back(start(queue, [&ended]() -> Task<> {
            // A cancelled sleep returns false, and that is the only way out of this loop.
            while (co_await sleepFor(0.0001)) {
            }
            ++ended;
        }));
    }
    std::vector<std::thread> threads;
    // Each handle is cancelled four times, once from each thread, while the queue keeps waking the
    // tasks.
    for (int part = 0; part < 4; ++part)
        threads.emplace_back([&handles] {
            for (const TaskHandle& handle : handles)
                handle.cancel();
        });
    for (std::thread& thread : threads)
        thread.join();
    while (ended < count)
        std::this_thread::yield();
}

} // namespace
