/*
 * Lets a program go on as a daemon and keeps it out of the way of other work. `BackgroundProcess`
 * splits the program with a fork; a pipe carries one byte from the child once it is up, and its
 * closing without that byte tells the parent that the child has ended.
 */
#include "Platform/Machine/BackgroundProcess.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Threads/Thread.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform::timemachine {

void leaveWorkingDirectory()
{
    // Done before the change of directory, since relative paths are resolved against the old one.
    for (const char* variable : {"CORVANE_SYSTEM_ROOT", "CORVANE_DATA_VOLUME", "CORVANE_PROGRAMS"}) {
        const char* value = std::getenv(variable);
        if (const std::optional<std::string> absolute = value ? paths::real(value) : std::nullopt)
            ::setenv(variable, absolute->c_str(), 1);
    }
    if (::chdir("/") != 0)
        throw SystemError(errno, "cannot change to /");
}

void yieldToOthers()
{
    constexpr int niceness = 10;
    ::setpriority(PRIO_PROCESS, 0, niceness);
    yieldDisk();
    // The kernel may share the processor out by sessions first, and then each of them has a niceness of its own.
    const Descriptor session(::getsid(0) == ::getpid() ? ::open("/proc/self/autogroup", O_WRONLY | O_CLOEXEC) : -1);
    const std::string value = concat(niceness);
    if (session && ::write(session.get(), value.data(), value.size()) < 0)
        return; // then the priority among the session's own processes has to do
}

BackgroundProcess::BackgroundProcess()
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        throw SystemError(errno, "cannot continue in the background");
    const Descriptor child(ends[0]);
    parent_ = Descriptor(ends[1]);
    const pid_t process = ::fork();
    if (process < 0)
        throw SystemError(errno, "cannot continue in the background");
    if (process == 0) {
        ::setsid();
        return;
    }
    // Otherwise the parent would hold a write end itself, and `read` would never see the end of
    // the pipe when the child dies.
    parent_.close();
    // `_exit` skips the exit handlers and stream buffers, which the child has copies of.
    if (char answer = 0; ::read(child.get(), &answer, 1) == 1)
        ::_exit(EXIT_SUCCESS);
    int status = 0;
    ::_exit(::waitpid(process, &status, 0) == process && WIFEXITED(status) ? WEXITSTATUS(status) : EXIT_FAILURE);
}

void BackgroundProcess::announceStart()
{
    if (!parent_)
        return;
    const Descriptor nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
    // Comes before the byte, so that the starter's streams are already let go when the parent
    // exits.
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        ::dup2(nothing.get(), stream);
    if (::write(parent_.get(), "!", 1) == 1)
        parent_.close();
}

} // namespace platform::timemachine
