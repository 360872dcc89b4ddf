#pragma once

#include "Platform/Foundation/Time.h"

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace platform {

/// A running process, as /proc describes it.
struct RunningProcess {
    pid_t id = 0;
    std::string executable; // its path, even if the file has been replaced since
    Time started;           // to a hundredth of a second

    friend bool operator==(const RunningProcess&, const RunningProcess&) = default;
};

/// The current user's processes whose executable can be read. Works from inside the mount namespace too.
std::vector<RunningProcess> ownProcesses();
/// Absent if the user has no such process, if it is a zombie, or if its executable can't be read.
std::optional<RunningProcess> runningProcess(pid_t id);

/// Sends SIGTERM, unless the process ID has been reused meanwhile (ESRCH). Returns the error number, or 0.
int terminate(const RunningProcess& process);
/// Whether this very process, not another with its ID, is still running.
bool isRunning(const RunningProcess& process);

} // namespace platform
