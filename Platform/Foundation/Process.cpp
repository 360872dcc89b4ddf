#include "Platform/Foundation/Process.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Launcher.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <fcntl.h>
#include <linux/capability.h>
#include <memory>
#include <mutex>
#include <poll.h>
#include <pthread.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <system_error>
#include <thread>
#include <unistd.h>

namespace platform {
namespace {

using Seconds = std::chrono::duration<double>;

struct Pipe {
    Descriptor readEnd;
    Descriptor writeEnd;
};

/// Both ends are closed in every child that another thread starts meanwhile; else its copy would keep the pipe open.
Pipe makePipe()
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        throw SystemError(errno, "cannot make a pipe");
    Pipe pipe{Descriptor(ends[0]), Descriptor(ends[1])};
    // Where this process runs without standard streams, their numbers must stay free for the child's.
    if (pipe.writeEnd.get() <= STDERR_FILENO) {
        pipe.writeEnd = Descriptor(::fcntl(pipe.writeEnd.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
        if (!pipe.writeEnd)
            throw SystemError(errno, "cannot make a pipe");
    }
    return pipe;
}

/// What the two readers share with the call that waits for them. They may outlive it: a grandchild can hold a pipe for
/// as long as it likes.
class Outputs {
public:
    struct Output {
        Descriptor pipe;
        std::string bytes;
        bool isComplete = false;
    };

    Outputs(Descriptor output, Descriptor errors) : outputs_{Output{std::move(output)}, Output{std::move(errors)}} {}

    static void startReaders(const std::shared_ptr<Outputs>& outputs, const ProcessOptions& options)
    {
        try {
            for (Output& output : outputs->outputs_) {
                std::thread([outputs, &output, name = options.threadName.substr(0, 15), limit = options.outputLimit] {
                    ::pthread_setname_np(::pthread_self(), name.c_str());
                    outputs->read(output, limit);
                }).detach();
            }
        } catch (const std::system_error& error) {
            throw SystemError(error.code().value(), "cannot start a thread");
        }
    }

    /// Whether both readers are done within `seconds`.
    bool waitForReaders(double seconds)
    {
        std::unique_lock guard(lock_);
        return done_.wait_for(guard, Seconds(seconds), [this] { return readers_ == 0; });
    }

    void abandon() { isWanted_ = false; }

    /// Only after the readers are done.
    std::array<Output, 2>& all() { return outputs_; }

private:
    void read(Output& output, std::uint64_t limit)
    {
        std::string bytes;
        char buffer[65536];
        bool isComplete = false;
        while (bytes.size() <= limit) {
            const ssize_t got = ::read(output.pipe.get(), buffer, sizeof buffer);
            if (got < 0 && errno == EINTR)
                continue;
            isComplete = got == 0;
            if (got <= 0)
                break;
            if (isWanted_)
                bytes.append(buffer, static_cast<std::size_t>(got));
            else
                bytes = {}; // whoever still writes is only kept from stalling
        }
        const std::lock_guard guard(lock_);
        output.pipe.close();
        output.isComplete = isComplete;
        if (isComplete)
            output.bytes = std::move(bytes);
        --readers_;
        done_.notify_all();
    }

    std::mutex lock_;
    std::condition_variable done_;
    int readers_ = 2;
    std::atomic<bool> isWanted_ = true;
    std::array<Output, 2> outputs_;
};

std::vector<std::string> environmentWith(const std::map<std::string, std::string>& added)
{
    std::vector<std::string> entries;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        if (!added.contains(std::string(text.substr(0, text.find('=')))))
            entries.emplace_back(text);
    }
    for (const auto& [name, value] : added)
        entries.push_back(concat(name, "=", value));
    return entries;
}

std::vector<char*> pointers(std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (std::string& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

/// Inside the mount namespace CAP_SYS_ADMIN is an ambient capability, which every child would inherit. Only the
/// machine's own tools need it, so while another program is started it is lowered, on this thread alone.
class MountRightWithheld {
public:
    explicit MountRightWithheld(const std::string& program)
        : isLowered_(ambient(PR_CAP_AMBIENT_IS_SET) == 1 &&
                     paths::parent(program) != paths::parent(machine::path(machine::mountAPFS)) &&
                     ambient(PR_CAP_AMBIENT_LOWER) == 0)
    {}
    ~MountRightWithheld()
    {
        if (isLowered_)
            ambient(PR_CAP_AMBIENT_RAISE);
    }
    MountRightWithheld(const MountRightWithheld&) = delete;
    MountRightWithheld& operator=(const MountRightWithheld&) = delete;

private:
    static int ambient(int operation) { return ::prctl(PR_CAP_AMBIENT, operation, CAP_SYS_ADMIN, 0, 0); }

    bool isLowered_;
};

/// How the child begins: its streams, its folder, and signals as a program expects to find them.
class Beginning {
public:
    Beginning(int output, int errors, const std::string& folder, bool isDetached = false)
        : spawn_(isDetached ? ::posix_spawnp : ::posix_spawn)
    {
        ::posix_spawn_file_actions_init(&actions_);
        ::posix_spawnattr_init(&attributes_);
        ::posix_spawn_file_actions_addopen(&actions_, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
        ::posix_spawn_file_actions_adddup2(&actions_, output, STDOUT_FILENO);
        ::posix_spawn_file_actions_adddup2(&actions_, errors, STDERR_FILENO);
        if (!folder.empty())
            ::posix_spawn_file_actions_addchdir_np(&actions_, folder.c_str());

        sigset_t signals;
        ::sigemptyset(&signals);
        ::posix_spawnattr_setsigmask(&attributes_, &signals);
        for (const int number : {SIGPIPE, SIGTERM, SIGINT, SIGHUP, SIGCHLD})
            ::sigaddset(&signals, number);
        ::posix_spawnattr_setsigdefault(&attributes_, &signals);
        ::posix_spawnattr_setflags(
            &attributes_, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | (isDetached ? POSIX_SPAWN_SETSID : 0));
    }
    ~Beginning()
    {
        ::posix_spawn_file_actions_destroy(&actions_);
        ::posix_spawnattr_destroy(&attributes_);
    }
    Beginning(const Beginning&) = delete;
    Beginning& operator=(const Beginning&) = delete;

    pid_t start(const std::string& program, std::vector<std::string> arguments, std::vector<std::string> environment)
    {
        arguments.insert(arguments.begin(), program);
        const MountRightWithheld withheld(program);
        pid_t process = 0;
        const int error = spawn_(&process, program.c_str(), &actions_, &attributes_, pointers(arguments).data(),
            pointers(environment).data());
        if (error != 0)
            throw SystemError(error, concat("cannot start ", program));
        return process;
    }

private:
    decltype(&::posix_spawn) spawn_;
    posix_spawn_file_actions_t actions_;
    posix_spawnattr_t attributes_;
};

/// Some programs start others with the ends of children ignored, and whoever inherits that never learns an exit code.
void takeInterestInChildren()
{
    struct sigaction action {};
    ::sigaction(SIGCHLD, nullptr, &action);
    if (action.sa_handler == SIG_IGN)
        ::signal(SIGCHLD, SIG_DFL);
}

/// A started child. It is reaped once, by `exitCode` or at the latest by a thread that outlives this.
class Child {
public:
    explicit Child(pid_t process) : process_(process), ended_(static_cast<int>(::syscall(SYS_pidfd_open, process, 0)))
    {
        if (ended_)
            return;
        const int error = errno;
        ::kill(process_, SIGKILL);
        exitCode();
        throw SystemError(error, "cannot watch a child process");
    }
    ~Child()
    {
        try {
            if (process_ > 0)
                std::thread([process = process_] { ::waitpid(process, nullptr, 0); }).detach();
        } catch (const std::system_error&) {
            // Without a thread the child stays a zombie until this process ends.
        }
    }
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;

    bool hasEnded(double withinSeconds) const
    {
        using Clock = std::chrono::steady_clock;
        const Clock::time_point start = Clock::now();
        for (;;) {
            const double left = withinSeconds - Seconds(Clock::now() - start).count();
            pollfd entry{ended_.get(), POLLIN, 0};
            if (::poll(&entry, 1, static_cast<int>(std::clamp(left * 1000 + 1, 0.0, 1e9))) > 0)
                return true;
            if (!(left > 0))
                return false;
        }
    }

    void signal(int number) const { ::kill(process_, number); }

    std::int32_t exitCode()
    {
        int status = 0;
        const pid_t process = std::exchange(process_, 0);
        while (::waitpid(process, &status, 0) < 0) {
            if (errno != EINTR)
                throw SystemError(errno, "cannot learn how a child process ended");
        }
        return WIFSIGNALED(status) ? WTERMSIG(status) : WEXITSTATUS(status);
    }

private:
    pid_t process_;
    Descriptor ended_;
};

void stop(Child& child)
{
    child.signal(SIGTERM);
    if (!child.hasEnded(2)) {
        child.signal(SIGKILL);
        if (!child.hasEnded(2))
            return;
    }
    child.exitCode();
}

/// The launcher's job. The request is the seconds to wait, the program and its arguments, separated by NUL; the answer
/// is the exit code, or empty if the program is still running.
std::string launchRequested(const std::string& request)
{
    const std::vector<std::string> words = split(request, '\0');
    double wait = 0;
    parseNumber(words.at(0), wait);
    takeInterestInChildren();
    const Descriptor nowhere(::open("/dev/null", O_WRONLY | O_CLOEXEC));
    Child child(Beginning(nowhere.get(), nowhere.get(), {}, true)
                    .start(words.at(1), {words.begin() + 2, words.end()}, environmentWith({})));
    return wait > 0 && child.hasEnded(wait) ? concat(child.exitCode()) : std::string();
}

} // namespace

OutputUnfinished::OutputUnfinished(std::int32_t code)
    : std::runtime_error(concat("the process exited ", code, ", but its output wasn't read to the end")), exitCode(code)
{}

std::optional<ProcessResult> runProcess(const std::string& program, const std::vector<std::string>& arguments,
    double timeout, const ProcessOptions& options)
{
    takeInterestInChildren();
    Pipe output = makePipe();
    Pipe errors = makePipe();
    const auto outputs = std::make_shared<Outputs>(std::move(output.readEnd), std::move(errors.readEnd));
    // Before the child: where threads are not to be had, none is left running.
    Outputs::startReaders(outputs, options);
    Child child(Beginning(output.writeEnd.get(), errors.writeEnd.get(), options.folder)
                    .start(program, arguments, environmentWith(options.environment)));
    output.writeEnd.close();
    errors.writeEnd.close();

    if (!child.hasEnded(timeout)) {
        stop(child);
        outputs->abandon();
        outputs->waitForReaders(1);
        return std::nullopt;
    }
    const std::int32_t exitCode = child.exitCode();
    if (!outputs->waitForReaders(5)) {
        outputs->abandon();
        throw OutputUnfinished(exitCode);
    }
    auto& [standard, error] = outputs->all();
    if (!standard.isComplete || !error.isComplete)
        throw OutputUnfinished(exitCode);
    return ProcessResult{exitCode, std::move(standard.bytes), std::move(error.bytes)};
}

std::optional<std::int32_t> launchProgram(
    const std::string& program, const std::vector<std::string>& arguments, double wait)
{
    std::string request = concat(wait, '\0', program);
    for (const std::string& argument : arguments)
        request += concat('\0', argument.c_str()); // an embedded NUL must not start another argument
    std::int64_t exitCode = 0;
    if (!parseNumber(launcher::run(launchRequested, request), exitCode))
        return std::nullopt;
    return static_cast<std::int32_t>(exitCode);
}

} // namespace platform
