/*
 * Checks a monitor that gets the backup status and the time from functions supplied here.
 * isBackupRunning makes a read, which is kept for last and recentStatus, counts towards the
 * progress and, when a backup that was running is found finished, sets off the onBackupEnd
 * callbacks. The last test lets two reads overlap on two threads.
 */
#include "Platform/Threads/Semaphore.h"
#include "Sources/Index/Sampling/BackupStatusMonitor.h"

#include <gmock/gmock.h>

#include <atomic>
#include <stdexcept>
#include <thread>

using namespace corvane;
using platform::Time;
using testing::ElementsAre;

namespace {

class BackupStatusMonitorTest : public testing::Test {
protected:
    static TMStatus status(bool running, const char* phase = "Copying")
    {
        TMStatus status;
        status.running = running;
        status.backupPhase = phase;
        return status;
    }

    std::optional<TMStatus> next; // nothing: the read fails
    std::atomic<double> now = 1000;
    // Declared after `next` and `now`, which its functions reach through `this`.
    BackupStatusMonitor monitor{[this] { return next ? *next : throw std::runtime_error("no status"); },
        [this] { return Time{now}; }, {.copying = 100, .otherPhases = 300, .maxGap = 60}};
};

TEST_F(BackupStatusMonitorTest, SeesEachBackupEndOnce)
{
    std::vector<int> ended;
    monitor.onBackupEnd([&] {
        ended.push_back(1);
        monitor.onBackupEnd([] {}); // its lock is not held
    });
    monitor.onBackupEnd([&] { ended.push_back(2); });
    const auto read = [&](std::optional<TMStatus> status) {
        next = std::move(status);
        return monitor.isBackupRunning();
    };
    EXPECT_FALSE(read(status(false)));
    EXPECT_TRUE(read(status(true)));
    // A failed read empties last() but is not taken for an end. That a backup was running is
    // remembered, so the next good read still finds it finished.
    EXPECT_FALSE(read(std::nullopt)) << "a status that can't be read";
    EXPECT_EQ(monitor.last(), std::nullopt);
    EXPECT_THAT(ended, ElementsAre());
    EXPECT_FALSE(read(status(false)));
    EXPECT_FALSE(read(status(false)));
    EXPECT_THAT(ended, ElementsAre(1, 2));
    EXPECT_EQ(monitor.last(), (BackupActivity::Reading{status(false), Time{1000}}));
}

TEST_F(BackupStatusMonitorTest, AnswersFromARecentRead)
{
    const auto recent = [&](double at) {
        now = at;
        // An idle status may be 75 seconds old, that of a running backup 15.
        return monitor.recentStatus(75, 15).has_value();
    };
    EXPECT_FALSE(recent(1000));
    next = status(true);
    monitor.isBackupRunning();
    EXPECT_TRUE(recent(1015));
    EXPECT_FALSE(recent(1016));
    // Without the second limit, the 75 seconds hold for a running backup too; this one is 16
    // seconds old.
    EXPECT_TRUE(monitor.recentStatus(75));
    EXPECT_FALSE(recent(999)) << "the clock went back";
    now = 1000;
    next = status(false);
    monitor.isBackupRunning();
    EXPECT_TRUE(recent(1075));
    EXPECT_FALSE(recent(1076));
}

TEST_F(BackupStatusMonitorTest, FollowsTheProgressWhoeverReadsIt)
{
    next = status(true);
    monitor.isBackupRunning();
    now = 1050;
    monitor.recordProgress(status(true));
    monitor.recordProgress(status(true), Time{1099});
    EXPECT_EQ(monitor.progress(), std::nullopt);
    // The gaps of 50, 49 and 1 second all stay within maxGap, so the time since the read at 1000
    // counts in full and reaches the limit for copying just now.
    monitor.recordProgress(status(true), Time{1100});
    EXPECT_EQ(monitor.progress(), (BackupStall{Time{1000}, "Copying", std::nullopt, 100.0}));
    // Recorded progress does not replace the last read.
    EXPECT_EQ(monitor.last()->at, Time{1000});
}

TEST(BackupStatusMonitor, IgnoresAReadThatALaterOneOvertook)
{
    constexpr double patience = 10;
    TMStatus running;
    running.running = true;
    platform::Semaphore isReading;
    platform::Semaphore mayAnswer;
    std::atomic<int> reads = 0;
    BackupStatusMonitor monitor(
        [&] {
            // The number is taken once, so a read keeps it while others raise the counter. The
            // second read is held up until the third has answered.
            const int read = ++reads;
            if (read == 2) {
                isReading.signal();
                mayAnswer.wait(platform::Deadline::after(patience));
            }
            return read <= 2 ? running : TMStatus();
        },
        Time::now);
    std::atomic<int> ended = 0;
    monitor.onBackupEnd([&] { ++ended; });
    EXPECT_TRUE(monitor.isBackupRunning());
    std::thread slow([&] { EXPECT_TRUE(monitor.isBackupRunning()); });
    ASSERT_TRUE(isReading.wait(platform::Deadline::after(patience)));
    EXPECT_FALSE(monitor.isBackupRunning());
    mayAnswer.signal();
    slow.join();
    // The slow read tells its own caller what it saw but must not replace the newer status. If it
    // did, the next read would see a running backup finish and count a second end.
    EXPECT_FALSE(monitor.last()->status.running);
    EXPECT_FALSE(monitor.isBackupRunning());
    EXPECT_EQ(ended, 1);
}

} // namespace
