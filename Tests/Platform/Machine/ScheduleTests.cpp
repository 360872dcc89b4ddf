/*
 * Checks when an automatic backup counts as due, that the loop starting such backups survives a
 * failed start and returns once the machine's root is gone, and that they run at low processor and
 * disk priority. Each test builds a practice machine of its own. The last one holds a lock that
 * keeps the backup process alive long enough to be found through /proc and measured.
 */
#include "Examples/PracticeMachine/PracticeMachine.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Machine/BackupStatus.h"
#include "Platform/Machine/Schedule.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace platform;
using namespace platform::timemachine;

namespace {

TEST(Schedule, HasTheNextBackupMadeAfterAnHourAndWhenTheClockWasSetBack)
{
    PracticeMachine machine;
    machine.addDisk("Backups");
    EXPECT_TRUE(isBackupDue());
    struct Case {
        double age; // of the latest backup, seconds
        bool isDue;
    };
    // The ages are just over an hour, half an hour, and two hours in the future, which is how the
    // latest backup looks after the clock was set back.
    for (const Case& example : {Case{3700, true}, Case{1800, false}, Case{-7200, true}}) {
        machine.backUp({.at = Time::now() - example.age});
        EXPECT_EQ(isBackupDue(), example.isDue) << example.age;
    }
}

TEST(Schedule, OutlivesFailuresAndEndsWithTheMachine)
{
    const PracticeMachine machine;
    const MachineLock lock = MachineLock::tryTake("schedule");
    int started = 0;
    const auto start = [&] {
        if (++started == 1)
            throw SystemError(EAGAIN, "no process can be started");
        if (started == 3)
            machine.remove(platform::machine::root());
    };
    keepSchedule(lock, start, [](unsigned) {});
    EXPECT_EQ(started, 3);
}

/// The process that runs the machine's automatic backup.
pid_t automaticBackup()
{
    for (const std::string& name : files::contents("/proc")) {
        std::int64_t process = 0;
        if (!parseNumber(name, process))
            continue;
        try {
            // Arguments in cmdline are each ended by a NUL byte, so the length is given
            // explicitly: 11 + 1 + 6 + 1 = 19. The root in the environment tells this machine's
            // backup from those of others.
            if (files::read(concat("/proc/", name, "/cmdline")).ends_with(std::string("startbackup\0--auto\0", 19)) &&
                files::read(concat("/proc/", name, "/environ")).find(machine::root()) != std::string::npos)
                return static_cast<pid_t>(process);
        } catch (const SystemError&) {
            // It has ended, or is somebody else's.
        }
    }
    return 0;
}

TEST(Schedule, HasBackupsMadeAtBackgroundPriority)
{
    PracticeMachine machine;
    machine.write("a", "a");
    machine.addDisk("Backups");
    std::optional<MachineLock> snapshots(std::in_place, "snapshots"); // holds the backup up
    ASSERT_EQ(machine.tmutil({"startbackup", "--auto"}).exitCode, 0);
    const pid_t backup = automaticBackup();
    ASSERT_GT(backup, 0);
    EXPECT_GE(::getpriority(PRIO_PROCESS, static_cast<id_t>(backup)), 10);
    EXPECT_EQ(::syscall(SYS_ioprio_get, 1, backup) >> 13, 3) << "the class of those who wait for an idle disk";
    snapshots.reset();
    while (BackupStatus::isRunning())
        ::usleep(10'000);
    EXPECT_EQ(machine.backups("Backups").size(), 1u);
}

} // namespace
