/*
 * Starts programs and ends them together with their descendants. Orphaned descendants are
 * re-parented to this process, so ending a parent brings its children into the next round of
 * `endAll`, which repeats until /proc shows none. A signal only sets a shared flag, which `wait`
 * polls.
 */
#include "Examples/Demonstration/Children.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Services/Installation.h"
#include "Platform/Threads/Semaphore.h"

#include <atomic>
#include <csignal>
#include <set>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace demonstration {
namespace {

using namespace platform;

constexpr useconds_t pollMicroseconds = 50'000;

std::atomic<bool> wasSignalled = false;

std::vector<pid_t> livingChildren()
{
    // Reaps what has ended: a zombie still has a folder in /proc and would count as living.
    while (::waitpid(-1, nullptr, WNOHANG) > 0) {
    }
    std::vector<pid_t> children;
    for (const std::string& name : files::contentsIfReadable("/proc")) {
        std::int64_t process = 0;
        try {
            // The newlines on both sides make the number match whole: parent 12 isn't found in
            // 123.
            if (parseNumber(name, process) &&
                files::read(concat("/proc/", name, "/status")).find(concat("\nPPid:\t", ::getpid(), "\n")) != name.npos)
                children.push_back(static_cast<pid_t>(process));
        } catch (const SystemError&) {
            // It has just ended.
        }
    }
    return children;
}

} // namespace

Children::Children()
{
    ::prctl(PR_SET_CHILD_SUBREAPER, 1);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        std::signal(signal, [](int) { wasSignalled = true; });
}

pid_t Children::start(const std::string& name, std::vector<std::string> arguments)
{
    std::string program = installation::program(name);
    // The pointers lead into `program` and `arguments`, which must stay unchanged until the spawn
    // returns.
    std::vector<char*> words{program.data()};
    for (std::string& argument : arguments)
        words.push_back(argument.data());
    words.push_back(nullptr);
    pid_t child = 0;
    if (const int error = ::posix_spawn(&child, program.c_str(), nullptr, nullptr, words.data(), environ))
        throwSystemError("start", program, error);
    return child;
}

bool Children::wait(pid_t child)
{
    for (int status = 0; !wasSignalled; ::usleep(pollMicroseconds)) {
        for (pid_t ended = 0; (ended = ::waitpid(-1, &status, WNOHANG)) > 0;) {
            // A status of 0 means exit code 0 and no signal; other children that end meanwhile are
            // just reaped.
            if (ended == child)
                return status == 0 || wasSignalled;
        }
    }
    return true;
}

bool Children::isInterrupted() const { return wasSignalled; }

void Children::endAll()
{
    const Deadline patience = Deadline::after(10);
    std::set<pid_t> asked;
    for (std::vector<pid_t> children; !(children = livingChildren()).empty(); ::usleep(pollMicroseconds)) {
        for (const pid_t child : children) {
            // One SIGTERM for each process; after the deadline, SIGKILL on every round.
            if (asked.insert(child).second || patience.hasPassed())
                ::kill(child, patience.hasPassed() ? SIGKILL : SIGTERM);
        }
    }
}

} // namespace demonstration
