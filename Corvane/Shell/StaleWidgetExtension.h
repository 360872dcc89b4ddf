#pragma once

#include "Platform/Services/Processes.h"

#include <optional>
#include <string>
#include <vector>

/// The widget's processes outlive the application, so after an update some of them still run the old build. The first
/// launch of each build ends them; the widget's host then starts the new one.
namespace corvane::StaleWidgetExtension {

using Process = platform::RunningProcess;

/// The preference that holds the build of the last launch.
inline constexpr const char* buildKey = "lastLaunchedBuild";

/// Those of `processes` that run `executable` and started before `own` did.
std::vector<Process> stale(const std::vector<Process>& processes, const std::string& executable, const Process& own);

struct Termination {
    struct Failure {
        pid_t pid = 0;
        int error = 0;

        friend bool operator==(const Failure&, const Failure&) = default;
    };
    std::vector<pid_t> terminated; // the signal was delivered
    std::vector<Failure> failed;
    bool gone = true; // all of `terminated` have exited

    friend bool operator==(const Termination&, const Termination&) = default;
};
/// Sends SIGTERM and waits up to `wait` seconds. A process that ignores the signal is not killed.
Termination terminate(const std::vector<Process>& processes, double wait);

/// The widget's program, if this launch is the first of its build; the build is noted at once. Main thread only.
std::optional<std::string> executableToCheck();
/// Ends the stale processes of `executable` and logs what happened; true if there were any. Blocks for about a second
/// at most.
bool endStaleProcesses(const std::string& executable);

} // namespace corvane::StaleWidgetExtension
