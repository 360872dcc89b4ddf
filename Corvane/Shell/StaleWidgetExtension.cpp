/*
 * Ends processes of the widget's executable that are older than the running application, once for
 * each newly noted build. `executableToCheck` compares the bundle's build with the noted one and
 * returns the program's path when they differ. `endStaleProcesses` takes such a path, picks the
 * older processes with `stale`, and lets `terminate` signal them and wait for their exit.
 */
#include "Corvane/Shell/StaleWidgetExtension.h"

#include "Corvane/Shell/AppPreferences.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/Paths.h"
#include "Platform/Foundation/SystemError.h"
#include "Platform/Language/Bundle.h"
#include "Platform/Services/Installation.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>

namespace corvane::StaleWidgetExtension {
namespace {

const platform::Log log("widget");

} // namespace

std::vector<Process> stale(const std::vector<Process>& processes, const std::string& executable, const Process& own)
{
    const std::string target = platform::paths::standardized(executable);
    std::vector<Process> found;
    std::ranges::copy_if(processes, std::back_inserter(found), [&](const Process& process) {
        // Ids of zero and below are left out because a signal sent to them addresses process
        // groups. The comparison of start times is strict: a process that started at the same
        // moment as `own` stays.
        return process.id > 0 && process.id != own.id && process.started < own.started &&
               platform::paths::standardized(process.executable) == target;
    });
    return found;
}

Termination terminate(const std::vector<Process>& processes, double wait)
{
    using namespace std::chrono;
    Termination outcome;
    std::vector<Process> watched;
    for (const Process& process : processes) {
        if (const int error = platform::terminate(process)) {
            outcome.failed.push_back({process.id, error});
        } else {
            outcome.terminated.push_back(process.id);
            // Only signalled processes are watched, so `gone` says nothing about those in
            // `failed`.
            watched.push_back(process);
        }
    }
    const auto deadline = steady_clock::now() + duration<double>(wait);
    for (;;) {
        // Checked before the deadline is, so even a `wait` of 0 gets one look, and an empty list
        // returns at once with `gone` true.
        std::erase_if(watched, [](const Process& process) { return !platform::isRunning(process); });
        outcome.gone = watched.empty();
        if (outcome.gone || steady_clock::now() >= deadline)
            return outcome;
        std::this_thread::sleep_for(20ms);
    }
}

std::optional<std::string> executableToCheck()
{
    // Over a scratch store the preferences start empty, so that every launch checks.
    const std::optional<std::string> build = platform::Bundle::main()->info("build");
    if (!build || appPreferences().text(buildKey) == build)
        return std::nullopt;
    // Noted before the lookup: if the program is missing or a process can't be ended, later
    // launches of this build don't try again.
    appPreferences().set(buildKey, *build);

    std::optional<std::string> executable = platform::paths::real(platform::installation::program("CorvaneWidget"));
    if (!executable)
        log.notice("widget: no extension in this bundle");
    return executable;
}

bool endStaleProcesses(const std::string& executable)
{
    // This process's own start time is the yardstick for `stale`; without it old and new processes
    // can't be told apart, so none is signalled.
    const std::optional<Process> own = platform::runningProcess(::getpid());
    if (!own) {
        log.error("widget: this process's start not readable");
        return false;
    }
    const Termination outcome = terminate(stale(platform::ownProcesses(), executable, *own), 1);
    for (const auto& [pid, error] : outcome.failed)
        log.error("widget: extension ", pid, " not terminated: errno ", error, " ", platform::errorText(error));
    if (outcome.terminated.empty())
        return false;
    log.notice("widget: terminated ", outcome.terminated.size(), " extension process(es) from before this build",
        outcome.gone ? "" : ", not all gone after 1 s");
    return true;
}

} // namespace corvane::StaleWidgetExtension
