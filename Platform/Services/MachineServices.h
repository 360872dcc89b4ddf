#pragma once

#include "Platform/Threads/SerialQueue.h"

namespace platform {

/// Starts the services that always run on a Mac and that nothing else starts here after a reboot: the event service
/// (fseventsd) and, if Time Machine has been set up, the backup scheduler (backupd). Each exits at once if it is
/// running already, and the scheduler also if automatic backups are off. They run outside the mount namespace and
/// outlive the caller. Doesn't wait for them; failures are logged.
///
/// While this lives, the scheduler is started again if it has ended.
///
/// A new machine also gets Time Machine's preferences file, which a Mac has from the start. Without the file, "no
/// backup disk set up" could not be told from "can't be read". It gets a new one after the machine's folder was
/// deleted.
class MachineServices {
public:
    explicit MachineServices(double secondsBetweenLooks = 60);

private:
    void keepScheduler();

    const double secondsBetweenLooks_;
    SerialQueue queue_;
};

} // namespace platform
