#pragma once

#include <string>

namespace platform::disks {

/// Shows a snapshot at an empty folder, read-only, with a device number of its own where the system allows mounts, else
/// as a folder of links on the same file system. Throws `SystemError`: ENOENT (no such snapshot or device), EBUSY (that
/// snapshot is mounted already, or something is mounted there), EPERM.
void mountSnapshot(const std::string& snapshot, const std::string& device, const std::string& point);

/// Ends such a mount and leaves the folder empty. EINVAL: nothing is mounted there; EBUSY: it is in use.
void unmount(const std::string& point);

} // namespace platform::disks
