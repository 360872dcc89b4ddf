/*
 * Runs the test recorder as a child process and talks with it by lines over two pipes. The
 * constructor connects them to the child's input and output, and the waiting methods and the stop
 * all take its answers through one buffered reader. A recorder must be seen recording before it is
 * asked whether it is idle, since answers are taken in order.
 */
#include "Tests/Sources/Journal/Recording/RecorderProcess.h"

#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Foundation/Text.h"
#include "Platform/Threads/Semaphore.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace corvane {

using platform::Descriptor;

namespace {

std::pair<Descriptor, Descriptor> newPipe()
{
    int ends[2];
    // Close-on-exec keeps these ends out of recorders spawned later. An inherited writing end
    // would hold this child's input open after `stop()` closes it. The copies made by `dup2` at 0
    // and 1 lose the flag and survive.
    if (::pipe2(ends, O_CLOEXEC) != 0)
        throw platform::SystemError(errno, "cannot make a pipe");
    return {Descriptor(ends[0]), Descriptor(ends[1])};
}

} // namespace

RecorderProcess::RecorderProcess(const std::string& store, std::uint64_t startPoint)
{
    auto [childInput, input] = newPipe();
    auto [output, childOutput] = newPipe();
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, childInput.get(), 0);
    ::posix_spawn_file_actions_adddup2(&actions, childOutput.get(), 1);
    std::string program = platform::paths::append(std::getenv("CORVANE_PROGRAMS"), "test-recorder");
    std::string path = store;
    std::string start = platform::concat(startPoint);
    const std::array<char*, 4> arguments{program.data(), path.data(), start.data(), nullptr};
    const int problem = ::posix_spawn(&process_, program.c_str(), &actions, nullptr, arguments.data(), environ);
    ::posix_spawn_file_actions_destroy(&actions);
    if (problem != 0)
        throw platform::SystemError(problem, "cannot run " + program);
    input_ = std::move(input);
    output_ = std::move(output);
}

bool RecorderProcess::waitUntilRecording(double seconds) { return readLine(seconds) == "recording"; }

bool RecorderProcess::waitUntilIdle(double seconds)
{
    return ::write(input_.get(), "\n", 1) == 1 && readLine(seconds) == "idle";
}

std::optional<double> RecorderProcess::stop()
{
    input_.close();
    double seconds = 0;
    // The 30 s start anew for each line.
    while (const std::optional<std::string> line = readLine(30)) { // it may still say that it records
        if (platform::parseNumber(*line, seconds))
            return seconds;
    }
    return std::nullopt;
}

void RecorderProcess::kill()
{
    if (process_ == 0)
        return;
    ::kill(process_, SIGKILL);
    ::waitpid(process_, nullptr, 0);
    // The destructor kills too; zero keeps it from signalling a process ID that may have been
    // reused.
    process_ = 0;
}

std::optional<std::string> RecorderProcess::readLine(double seconds)
{
    const platform::Deadline end = platform::Deadline::after(seconds);
    // One read may bring more than a line: of "recording\nid", "recording" is returned and "id"
    // waits in `read_` for the next call.
    while (read_.find('\n') == std::string::npos) {
        pollfd waiting{output_.get(), POLLIN, 0};
        char bytes[256];
        if (::poll(&waiting, 1, static_cast<int>(end.remaining() * 1000)) <= 0)
            return std::nullopt;
        const ssize_t count = ::read(output_.get(), bytes, sizeof bytes);
        if (count <= 0)
            return std::nullopt;
        read_.append(bytes, static_cast<std::size_t>(count));
    }
    const std::string line = read_.substr(0, read_.find('\n'));
    read_.erase(0, line.size() + 1);
    return line;
}

} // namespace corvane
