#pragma once

#include <string>

namespace platform::disks {

/// Mounts a snapshot at an empty folder: as a read-only overlay with its own device number if the process may mount,
/// else as a tree of hard links on the same file system. Throws `SystemError`: ENOENT (no such snapshot or device),
/// EBUSY (that snapshot is mounted already, or something is mounted there), EPERM.
void mountSnapshot(const std::string& snapshot, const std::string& device, const std::string& point);

/// Ends such a mount and leaves the folder empty. EINVAL: nothing is mounted there; EBUSY: it is in use.
void unmount(const std::string& point);

} // namespace platform::disks
