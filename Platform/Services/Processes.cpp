#include "Platform/Services/Processes.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Launcher.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/Text.h"

#include <cerrno>
#include <csignal>
#include <sys/syscall.h>
#include <unistd.h>

namespace platform {
namespace {

/// Whole seconds since 1970; steady unless the clock is set.
std::int64_t bootTime()
{
    std::int64_t seconds = 0;
    for (const std::string& line : split(files::read("/proc/stat"), '\n')) {
        if (line.starts_with("btime "))
            parseNumber(std::string_view(line).substr(6), seconds);
    }
    return seconds;
}

struct Stat {
    char state = 0;
    std::int64_t startTicks = 0;
};

Stat readStat(const std::string& folder)
{
    // The program's name comes second, in brackets, and may hold brackets and blanks itself.
    const std::string text = files::read(paths::append(folder, "stat"));
    const std::vector<std::string> fields = split(std::string_view(text).substr(text.rfind(')') + 2), ' ');
    Stat stat;
    if (fields.size() > 19 && parseNumber(fields[19], stat.startTicks))
        stat.state = fields[0].front();
    return stat;
}

std::string executableOf(const std::string& folder)
{
    constexpr std::string_view mark = " (deleted)"; // the kernel's, for a file that was replaced
    // The kernel refuses to read this link across user namespaces.
    const std::string path = launcher::run(files::linkTarget, paths::append(folder, "exe"));
    return path.ends_with(mark) ? path.substr(0, path.size() - mark.size()) : path;
}

} // namespace

std::vector<RunningProcess> ownProcesses()
{
    std::vector<RunningProcess> processes;
    for (const std::string& name : files::contents("/proc")) {
        std::int64_t id = 0;
        if (!parseNumber(name, id))
            continue;
        if (std::optional<RunningProcess> process = runningProcess(static_cast<pid_t>(id)))
            processes.push_back(std::move(*process));
    }
    return processes;
}

std::optional<RunningProcess> runningProcess(pid_t id)
{
    const std::string folder = concat("/proc/", id);
    const std::optional<FileInfo> info = files::info(folder);
    if (id <= 0 || !info || info->owner != ::getuid())
        return std::nullopt;
    try {
        const Stat stat = readStat(folder);
        if (stat.state == 0 || stat.state == 'Z')
            return std::nullopt;
        static const auto ticksPerSecond = static_cast<double>(::sysconf(_SC_CLK_TCK));
        return RunningProcess{.id = id,
            .executable = executableOf(folder),
            .started = {static_cast<double>(bootTime()) + static_cast<double>(stat.startTicks) / ticksPerSecond}};
    } catch (const std::runtime_error&) {
        return std::nullopt; // ended meanwhile
    }
}

int terminate(const RunningProcess& process)
{
    // The descriptor stays with the process that has the number now, whatever happens after the look.
    const Descriptor held(static_cast<int>(::syscall(SYS_pidfd_open, process.id, 0)));
    if (!held)
        return errno;
    if (runningProcess(process.id) != process)
        return ESRCH;
    return ::syscall(SYS_pidfd_send_signal, held.get(), SIGTERM, nullptr, 0) == 0 ? 0 : errno;
}

bool isRunning(const RunningProcess& process) { return runningProcess(process.id) == process; }

} // namespace platform
