/*
 * Checks how a user's reads and the backfill scan take turns on a backup disk. User reads go
 * through withUserRead, which runs a callback and may have to wait, while the scan asks with
 * backfillTryHold and gets an answer at once. Time comes from a clock passed to the constructor,
 * so the quiet time after a read can be tested without sleeping.
 */
#include "Platform/Threads/Semaphore.h"
#include "Sources/Backups/Disks/BackupDiskTurns.h"
#include "Sources/Backups/ReadError.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using namespace corvane;
using platform::Deadline;
using platform::Semaphore;
using platform::Time;

namespace {

constexpr double patience = 10;
bool never() { return false; }

// A callback that does run is reported as a test failure, and isFolder is then returned as a kind
// that the callers here don't expect.
ReadError::Kind failureOfRead(BackupDiskTurns& turns, double timeout, const std::function<bool()>& isCancelled)
{
    try {
        turns.withUserRead(timeout, isCancelled, [] { ADD_FAILURE() << "it was not the user's turn"; });
    } catch (const ReadError& error) {
        return error.kind();
    }
    return ReadError::Kind::isFolder;
}

TEST(BackupDiskTurns, TheScanKeepsOffForAWhileAfterTheUser)
{
    std::atomic<double> now = 1000;
    BackupDiskTurns turns([&] { return Time{now}; }, 180, 90);
    EXPECT_FALSE(turns.userHoldsDisk());
    const int answer = turns.withUserRead(std::nullopt, nullptr, [&] {
        EXPECT_FALSE(turns.backfillTryHold());
        // The clock moves during the read, so the quiet time of 90 must count from the read's end:
        // 2089 is too early and 2090 is allowed. Counted from the start at 1000, 2089 would have
        // passed.
        now = 2000;
        return 5;
    });
    EXPECT_EQ(answer, 5);

    now = 2089;
    EXPECT_FALSE(turns.backfillTryHold());
    now = 1999; // the clock went back
    EXPECT_FALSE(turns.userHoldsDisk());
    now = 2090;
    EXPECT_TRUE(turns.backfillTryHold());
    EXPECT_TRUE(turns.isBackfillHolding());
    turns.backfillRelease();
    EXPECT_FALSE(turns.isBackfillHolding());
}

TEST(BackupDiskTurns, AReadThatFailsEndsAsWell)
{
    BackupDiskTurns turns(Time::now, 180, 0);
    EXPECT_THROW(
        turns.withUserRead(std::nullopt, never, []() -> int { throw std::runtime_error("x"); }), std::runtime_error);
    EXPECT_TRUE(turns.backfillTryHold());

    EXPECT_EQ(failureOfRead(turns, 0, never), ReadError::Kind::failed);
    // The scan still holds the disk and the timeout is 0 again, yet cancelling wins over timing
    // out.
    EXPECT_EQ(failureOfRead(turns, 0, [] { return true; }), ReadError::Kind::cancelled);
    turns.backfillRelease();
    // The two reads that gave up leave no claim behind, or the scan would be refused here.
    EXPECT_TRUE(turns.backfillTryHold());
}

TEST(BackupDiskTurns, AReadWaitsForTheScanToLetGo)
{
    BackupDiskTurns turns(Time::now, patience, 0);
    ASSERT_TRUE(turns.backfillTryHold());
    Semaphore waits;
    Semaphore mayEnd;
    std::atomic<bool> hasRead = false;
    std::thread user([&] {
        // The waiting read polls this function, so the signal tells the main thread that the user
        // is queued behind the scan.
        const auto isCancelled = [&] {
            waits.signal();
            return false;
        };
        turns.withUserRead(std::nullopt, isCancelled, [&] {
            hasRead = true;
            mayEnd.wait(Deadline::after(patience));
        });
    });
    ASSERT_TRUE(waits.wait(Deadline::after(patience)));
    EXPECT_FALSE(hasRead);
    EXPECT_TRUE(turns.userHoldsDisk());
    turns.backfillRelease();
    EXPECT_FALSE(turns.backfillTryHold()) << "the user is next";
    turns.withUserRead(std::nullopt, never, [] {}); // reads do not wait for each other
    EXPECT_FALSE(turns.backfillTryHold());
    // Until this signal the first read stays inside its callback, which keeps the scan out for the
    // checks above.
    mayEnd.signal();
    user.join();
    EXPECT_TRUE(hasRead);
    EXPECT_TRUE(turns.backfillTryHold());
}

} // namespace
