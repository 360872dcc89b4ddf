/*
 * Words a deferral for the log, adding the stored time or message where its kind carries one.
 */
#include "Sources/Pipeline/IndexRunnerState.h"

#include "Sources/Base/LogDate.h"

namespace corvane {

std::string IndexDeferral::description() const
{
    switch (kind) {
    case Kind::backingOff: return "backing off after failed runs until " + logDate(until);
    case Kind::blocked:
    case Kind::lockFailed: return message;
    case Kind::indexUnreadable: return "the index can't be read: " + message;
    case Kind::noFullDiskAccess: return "the backup list can't be read (Full Disk Access missing?)";
    case Kind::backupRunning: return "a backup is running";
    case Kind::indexLocked: return "another process is updating the index";
    }
    // No named kind gets here. Without a default label, compilers can warn when a new kind lacks
    // its text.
    return {};
}

} // namespace corvane
