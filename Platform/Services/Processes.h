#pragma once

#include "Platform/Foundation/Time.h"

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace platform {

/// A process that runs now.
struct RunningProcess {
    pid_t id = 0;
    std::string executable; // also where that file has been replaced since
    Time started;           // to a hundredth of a second

    friend bool operator==(const RunningProcess&, const RunningProcess&) = default;
};

/// Those of the user whose programs can be told.
std::vector<RunningProcess> ownProcesses();
/// Nothing where there is no such process of the user's, or its program can't be told.
std::optional<RunningProcess> runningProcess(pid_t id);

/// Asks the process to end, unless its number has gone to another one meanwhile. Gives the error number, 0 for none.
int terminate(const RunningProcess& process);
/// Whether it still runs.
bool isRunning(const RunningProcess& process);

} // namespace platform
