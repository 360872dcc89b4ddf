#pragma once

#include <string>

namespace platform::disks {

/// Detaches the disk to which a device ("/dev/disk5", or any other of that disk) belongs, unless something still uses
/// it. Throws `DiskError` with what a person has to know.
void eject(const std::string& device);

} // namespace platform::disks
