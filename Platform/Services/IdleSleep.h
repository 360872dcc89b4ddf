#pragma once

#include "Platform/Foundation/Files.h"

#include <string>

namespace platform {

/// The machine doesn't go to sleep by itself, for want of a user, as long as the descriptor is open. No descriptor: the
/// system refused. `reason` is shown to whoever asks why. Blocks for a few seconds at most.
Descriptor preventIdleSleep(const std::string& reason);

} // namespace platform
