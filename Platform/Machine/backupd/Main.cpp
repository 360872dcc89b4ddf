#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Log.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Foundation/Process.h"
#include "Platform/Machine/BackgroundProcess.h"
#include "Platform/Machine/BackupPreferences.h"
#include "Platform/Machine/MachineLock.h"
#include "Platform/Services/PowerSource.h"

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

using namespace platform;
using namespace platform::timemachine;

// Starts a backup whenever one is due, for as long as automatic backups are on. One runs for each machine; "tmutil
// enable" starts it. The program returns as soon as it runs in the background.

namespace {

constexpr unsigned secondsBetweenLooks = 5; // at the machine, which may be gone
constexpr int looksBetweenBackups = 12;
constexpr double startTimeout = 600;

bool hasPowerFor(const BackupPreferences& preferences)
{
    return !preferences.requiresACPower || providingPowerSource() != PowerSource::battery;
}

/// `tmutil` decides whether one is due.
void startBackup(const Log& log)
{
    const std::optional<ProcessResult> result =
        runProcess(machine::path(machine::tmutil), {"startbackup", "--auto"}, startTimeout);
    if (!result)
        log.error("the backup did not begin in time");
    else if (result->exitCode != 0)
        log.notice("no backup: ", Private{result->errors});
}

void serve(const Log& log)
{
    const std::string root = machine::root();
    for (int looks = 0; files::exists(root); ++looks) {
        if (looks % looksBetweenBackups == 0) {
            const BackupPreferences preferences = BackupPreferences::read();
            if (!preferences.isAutomatic)
                return;
            if (hasPowerFor(preferences))
                startBackup(log);
        }
        ::sleep(secondsBetweenLooks);
    }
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
            serve(log);
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        log.error("automatic backups end: ", Private{error.what()});
        std::fprintf(stderr, "%s\n", error.what());
        return EXIT_FAILURE;
    }
}
