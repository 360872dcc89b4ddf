/*
 * Runs real child processes, mostly shell scripts, and checks how their output, exit code, time
 * limit and failures reach the caller. A result without a value means that the time ran out, a
 * SystemError that the child could not start, and OutputUnfinished that the output could not be
 * read to its end.
 */
#include "Platform/Foundation/Process.h"

#include "Platform/Foundation/SystemError.h"
#include "Tests/Support/TestFolder.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <gmock/gmock.h>
#include <thread>

using namespace platform;
using testing::AllOf;
using testing::Gt;
using testing::Lt;

namespace {

std::optional<ProcessResult> shell(const std::string& script, double timeout = 20, const ProcessOptions& options = {})
{
    return runProcess("/bin/sh", {"-c", script}, timeout, options);
}

template <class Action>
double secondsOf(const Action& action)
{
    const auto start = std::chrono::steady_clock::now();
    action();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

TEST(ProcessTest, AnswersBothOutputsAsBytesAndTheExitCode)
{
    // The bare cat ends only if its input is empty or closed; input inherited from a terminal
    // would hold the script until the time limit.
    const auto result = shell("printf 'a\\377b'; echo oops >&2; cat; exit 3");
    ASSERT_TRUE(result);
    EXPECT_EQ(result->exitCode, 3);
    EXPECT_EQ(result->output, "a\377b");
    EXPECT_EQ(result->errors, "oops\n");

    // A child ended by a signal answers with the signal's number as its exit code.
    EXPECT_EQ(shell("kill -USR1 $$")->exitCode, SIGUSR1);
}

TEST(ProcessTest, TheExitCodeIsKnownThoughThisProcessWasStartedWithoutInterestInChildren)
{
    // While SIGCHLD is ignored, the kernel discards the status of children that end, and waiting
    // for one fails. Running a process has to cope with this inherited setting.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(shell("exit 3")->exitCode, 3);
    std::signal(SIGCHLD, before);
}

TEST(ProcessTest, ArgumentsFolderAndEnvironmentArriveAsTheyAre)
{
    // No shell comes between, so "$(id)" stays text, and the empty last argument still gives its
    // own "|".
    EXPECT_EQ(runProcess("/usr/bin/printf", {"%s|", "$(id)", "a b", ""}, 20)->output, "$(id)|a b||");
    ProcessOptions options;
    options.folder = "/usr";
    options.environment = {{"HOME", "/nowhere"}, {"CORVANE_TRIAL", "x=y"}};
    // The count of 1 shows that the given HOME takes the place of the inherited one and is not
    // added beside it.
    EXPECT_EQ(
        shell("pwd; echo $HOME $CORVANE_TRIAL; env | grep -c ^HOME=", 20, options)->output, "/usr\n/nowhere x=y\n1\n");
}

TEST(ProcessTest, WhatCannotStartIsTheSystemsError)
{
    try {
        runProcess("/nowhere/tool", {}, 20);
        FAIL() << "started";
    } catch (const SystemError& error) {
        EXPECT_EQ(error.number(), ENOENT);
        EXPECT_STREQ(error.what(), "cannot start /nowhere/tool: No such file or directory");
    }
}

TEST(ProcessTest, DrainsMoreThanAPipeHolds)
{
    // Both streams exceed a pipe's capacity, so a parent that read them one after the other could
    // block for good along with the child.
    const auto result = shell("head -c 3000000 /dev/zero; head -c 2000000 /dev/zero >&2");
    EXPECT_EQ(result->output.size(), 3'000'000u);
    EXPECT_EQ(result->errors.size(), 2'000'000u);
}

TEST(ProcessTest, TerminatesThenKillsAChildThatOverruns)
{
    EXPECT_THAT(secondsOf([] { EXPECT_FALSE(shell("exec sleep 60", 0.2)); }), Lt(30));
    const std::string stubborn = "trap '' TERM; while :; do sleep 0.1; done";
    constexpr double limit = 3; // time for the shell to set its trap, also on a busy machine
    // The shell ignores TERM, so it ends only by the kill, which comes at least 2 seconds after
    // the limit.
    EXPECT_THAT(secondsOf([&] { EXPECT_FALSE(shell(stubborn, limit)); }), Gt(limit + 2));
}

TEST(ProcessTest, AGrandchildThatHoldsTheOutputLeavesItUnfinished)
{
    const double seconds = secondsOf([] {
        try {
            // The shell ends at once, but its background sleep keeps the output open for 20
            // seconds. The wait is given up after about 5, and the exit code still arrives with
            // the exception.
            shell("sleep 20 & exit 4");
            FAIL() << "the output counts as read";
        } catch (const OutputUnfinished& error) {
            EXPECT_EQ(error.exitCode, 4);
        }
    });
    EXPECT_THAT(seconds, Gt(4.9));
}

TEST(ProcessTest, AFloodIsCutOff)
{
    ProcessOptions options;
    options.outputLimit = 1 << 20;
    EXPECT_THROW(shell("exec cat /dev/zero", 20, options), OutputUnfinished);
}

TEST(ProcessTest, ParallelChildrenDoNotHoldEachOthersPipes)
{
    std::atomic<int> answered = 0;
    std::vector<std::thread> threads;
    // The odd ones run on until the even ones have answered: one that held another's pipe would leave it unfinished.
    const TestFolder folder;
    const std::string wait = "; until [ -e " + folder / "done" + " ]; do sleep 0.1; done";
    for (int number = 0; number < 10; ++number) {
        threads.emplace_back([&, number] {
            const std::string text = std::to_string(number);
            const auto result = shell("echo " + text + (number % 2 ? wait : ""), 100);
            if (result && result->output == text + "\n")
                ++answered;
        });
    }
    for (int number = 0; number < 10; number += 2)
        threads[number].join();
    // Has to come after the even threads are joined and before the odd ones are, since the odd
    // children wait for this file.
    files::writeQuickly(folder / "done", "");
    for (int number = 1; number < 10; number += 2)
        threads[number].join();
    EXPECT_EQ(answered, 10);
}
