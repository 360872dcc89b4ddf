/*
 * Checks how leftover processes of the widget's executable are picked out and asked to end. The
 * choice is tested on made-up process records, the ending on real forked children that either obey
 * or ignore SIGTERM.
 */
#include "Corvane/Shell/StaleWidgetExtension.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

using namespace corvane::StaleWidgetExtension;

namespace {

/// A copy of this process that only waits.
class WaitingChild {
public:
    explicit WaitingChild(void (*onTermination)(int))
    {
        // Set before the fork, so that the child has this disposition from its first moment. The
        // parent gets its own back below; the child never leaves the loop.
        const auto outer = std::signal(SIGTERM, onTermination);
        pid = ::fork();
        while (pid == 0)
            ::pause();
        std::signal(SIGTERM, outer);
    }
    ~WaitingChild()
    {
        ::kill(pid, SIGKILL);
        ::waitpid(pid, nullptr, 0);
    }

    Process process() const { return platform::runningProcess(pid).value(); }

    pid_t pid;
};

TEST(StaleWidgetExtension, OnlyEarlierProcessesOfThisExecutableAreStale)
{
    const Process own{10, "/app/bin/CorvaneWidget", {100}};
    const Process earlier{11, "/app/bin/../bin/CorvaneWidget", {99}};
    // Not stale: one started at the same time as `own`, one from another path, and one with pid 0.
    const std::vector<Process> running{own, earlier, {12, "/app/bin/CorvaneWidget", {100}},
        {13, "/other/CorvaneWidget", {99}}, {0, "/app/bin/CorvaneWidget", {99}}};
    EXPECT_EQ(stale(running, "/app/bin/CorvaneWidget", own), std::vector{earlier});
}

TEST(StaleWidgetExtension, AProcessIsAskedToEndButNotKilled)
{
    const WaitingChild obedient(SIG_DFL);
    const Process ended = obedient.process();
    EXPECT_EQ(terminate({ended}, 60), (Termination{.terminated = {obedient.pid}}));

    const WaitingChild stubborn(SIG_IGN);
    // The child that already ended is reported with ESRCH; the stubborn one was signalled but is
    // still there after 0.05 s, hence `gone` is false.
    EXPECT_EQ(terminate({ended, stubborn.process()}, 0.05),
        (Termination{.terminated = {stubborn.pid}, .failed = {{obedient.pid, ESRCH}}, .gone = false}));
}

} // namespace
