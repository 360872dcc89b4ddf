#pragma once

#include "Platform/Foundation/Files.h"

#include <string>

namespace platform {

/// Takes a logind "idle" inhibitor lock: the machine doesn't sleep from inactivity while the returned descriptor is
/// open. The descriptor is empty if the lock was refused. `reason` appears in the list of inhibitors. Blocks for a few
/// seconds at most.
Descriptor preventIdleSleep(const std::string& reason);

} // namespace platform
