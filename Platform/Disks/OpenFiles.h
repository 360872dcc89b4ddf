#pragma once

#include <string>

namespace platform::disks {

/// Whether any process has an open file, its working directory or its root inside `folder`. Processes whose /proc
/// entries this one may not read don't count.
bool isInUse(const std::string& folder);

/// Whether the kernel has this mount in the mount namespace of any process.
bool isMountedForAnyProcess(const std::string& point, const std::string& source);

} // namespace platform::disks
