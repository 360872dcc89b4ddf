#pragma once

#include "Platform/Disks/DiskRegistry.h"

#include <string>

namespace platform::disks {

/// Returns the disk of a device ("/dev/disk5", or any other device of that disk) for the caller to `detach`. Throws
/// `DiskError`, with a message for the user, if there is no such disk or it is in use.
Disk ejectableDisk(const std::string& device);

} // namespace platform::disks
