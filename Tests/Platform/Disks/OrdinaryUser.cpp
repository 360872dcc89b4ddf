/*
 * Runs a test's body in a forked child without root's rights and turns the outcome into a result
 * of the parent's test. The child exits with 1 if one of its checks failed or an exception came
 * out of the body, and the parent reads that through waitpid. The programs are copied before the
 * fork, while the rights to read the build folder are still there.
 */
#include "Tests/Platform/Disks/OrdinaryUser.h"

#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Tests/Support/TestFolder.h"

#include <filesystem>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;

namespace {

constexpr uid_t nobody = 65534;

void becomeOrdinary()
{
    // Groups come first: once the user ID has changed, the right to change them is gone.
    if (::geteuid() == 0 && (::setgroups(0, nullptr) != 0 || ::setresgid(nobody, nobody, nobody) != 0 ||
                                ::setresuid(nobody, nobody, nobody) != 0))
        throw SystemError(errno, "cannot become an ordinary user");
    ::prctl(PR_SET_DUMPABLE, 1); // as after a start by that user: programs of his see what this one has open
}

} // namespace

void asOrdinaryUser(const std::function<void()>& body)
{
    // The build folder may be closed to others.
    const TestFolder programs;
    std::filesystem::permissions(programs.path(), std::filesystem::perms(0755));
    for (const char* program : {machine::mountAPFS, machine::umount})
        std::filesystem::copy(machine::path(program), programs / paths::lastComponent(program));
    const TestVariable found("CORVANE_PROGRAMS", programs.path());

    ::fflush(nullptr);
    // Output still buffered at this point would be printed by both processes.
    const pid_t child = ::fork();
    if (child == 0) {
        try {
            becomeOrdinary();
            body();
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
        }
        ::fflush(nullptr);
        ::_exit(testing::Test::HasFailure() ? 1 : 0);
    }
    int status = 1;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0) << "see the failures above";
}
