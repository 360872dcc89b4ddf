/*
 * Checks in an ordinary user's child process how far a namespace of its own reaches. Programs
 * started with launchProgram must land in the former user namespace, those started with runProcess
 * stay inside but get no ambient capabilities. Both are read from /proc. File permissions must
 * hold as before, and a process outside must still be found and ended.
 */
#include "Platform/Disks/MountNamespace.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Services/Processes.h"
#include "Tests/Platform/Disks/OrdinaryUser.h"
#include "Tests/Support/TestFolder.h"

#include <gmock/gmock.h>
#include <unistd.h>

using namespace platform;
using testing::HasSubstr;

namespace {

TEST(MountNamespace, DoesNotLeakIntoOtherPrograms)
{
    asOrdinaryUser([] {
        const TestFolder folder;
        const std::string outside = files::linkTarget("/proc/self/ns/user");
        if (!disks::enterMountNamespace())
            GTEST_SKIP() << "this system allows no user namespaces";
        ASSERT_NE(files::linkTarget("/proc/self/ns/user"), outside);
        const std::string noCapabilities = "CapAmb:\t0000000000000000";

        // The path is passed as `$0`, so it needs no quoting within the script. Exit code 3 shows
        // that the program's own status comes back.
        const std::string report = "(readlink /proc/self/ns/user; cat /proc/self/status) >\"$0\"; exit 3";
        EXPECT_EQ(launchProgram("sh", {"-c", report, folder / "report"}, 60), 3);
        EXPECT_THAT(files::read(folder / "report"), testing::AllOf(HasSubstr(outside), HasSubstr(noCapabilities)));
        EXPECT_THROW(launchProgram(folder / "missing", {}), std::runtime_error);

        // A helper such as a thumbnailer runs inside, to see the mounts, but can't change them.
        EXPECT_THAT(runProcess("/bin/cat", {"/proc/self/status"}, 60).value().output, HasSubstr(noCapabilities));

        // The permissions of the user's own files still hold.
        files::writeAtomically(folder / "unreadable", "secret", 0);
        EXPECT_THROW(files::read(folder / "unreadable"), std::runtime_error);

        // Processes outside can be listed and ended.
        ASSERT_EQ(launchProgram("sh", {"-c", "sleep 60 & echo $! >\"$0\"", folder / "id"}, 60), 0);
        const pid_t id = std::stoi(files::read(folder / "id"));
        std::optional<RunningProcess> sleeper;
        // The new process is a copy of the shell until it has executed sleep. 3000 tries of 10 ms
        // allow it 30 seconds.
        for (int tries = 0; tries < 3000 && !(sleeper && sleeper->executable.ends_with("/sleep")); ++tries) {
            ::usleep(10'000);
            sleeper = runningProcess(id);
        }
        ASSERT_TRUE(sleeper);
        EXPECT_EQ(terminate(*sleeper), 0);
    });
}

} // namespace
