#pragma once

#include "Platform/Disks/DiskRegistry.h"

#include <string>

namespace platform::disks {

/// The disk to which a device ("/dev/disk5", or any other of that disk) belongs, if it can be ejected now: then
/// `detach` it. Throws `DiskError` with what a person has to know where there is no such disk or something uses it.
Disk ejectableDisk(const std::string& device);

} // namespace platform::disks
