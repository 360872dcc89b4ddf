#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Machine/BackgroundProcess.h"
#include "Platform/Machine/MachineLock.h"
#include "Platform/Machine/Schedule.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

using namespace platform;
using namespace platform::timemachine;

// Starts a backup whenever one is due, for as long as automatic backups are on. One runs for each machine; "tmutil
// enable" and the application start it. The program returns as soon as it runs in the background.

namespace {

constexpr double startTimeout = 600;

/// `tmutil` decides whether one is due.
void startBackup()
{
    const std::optional<ProcessResult> result =
        runProcess(machine::path(machine::tmutil), {"startbackup", "--auto"}, startTimeout);
    if (!result)
        throw BackupError("the backup did not begin in time");
    if (result->exitCode != 0)
        throw BackupError(result->errors);
}

} // namespace

int main()
{
    const Log log("backupd");
    try {
        leaveWorkingDirectory();
        BackgroundProcess background;
        const MachineLock lock = MachineLock::tryTake("schedule");
        background.announceStart();
        if (lock)
            keepSchedule(lock, startBackup, ::sleep);
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        log.error("automatic backups end: ", Private{error.what()});
        std::fprintf(stderr, "%s\n", error.what());
        return EXIT_FAILURE;
    }
}
